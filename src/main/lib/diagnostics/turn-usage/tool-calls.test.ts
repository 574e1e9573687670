import { expect, it } from 'vitest';
import { classifyToolCall, extractToolArtifactPaths } from './tool-calls.ts';

const lazy = (toolName: string, input: object) => ({
  name: 'mcp__nk-builtin__nuvikwork_mcp_tool_call',
  input: { toolName, arguments: input },
});
const wrapped = lazy('nuvikwork_mcp_tool_call', lazy('Skill', { skill: 'weekly' }).input);
const deep = lazy('nuvikwork_mcp_tool_call', lazy('nuvikwork_mcp_tool_call', wrapped.input).input);

it.each([
  ['a skill', { name: 'Skill', input: { skill: 'weekly' } }, 'skill', 'weekly', []],
  [
    'a plugin’s skill',
    { name: 'Skill', input: { name: 'kit:weekly' } },
    'skill',
    'weekly',
    ['kit'],
  ],
  ['a skill with a colon', { name: 'Skill', input: { skill: 'a:b:c' } }, 'skill', 'b:c', ['a']],
  ['a nameless plugin', { name: 'Skill', input: { skill: ':x' } }, 'skill', 'x', ['']],
  ['a searched tool', lazy('mail__send', {}), 'connector', 'mail__send', []],
  ['a skill behind two searches', wrapped, 'skill', 'weekly', []],
  ['too many searches', deep, 'builtin', 'nk-builtin_nuvikwork_mcp_tool_call', []],
  ['a connector', { name: 'mcp__nk-builtin__mail__send' }, 'connector', 'mail__send', []],
  ['an own tool', { name: 'mcp__nk-builtin__memory' }, 'builtin', 'nk-builtin_memory', []],
  ['a tool of the engine', { name: 'Grep' }, 'tool', 'Grep', []],
])('classifies %s', (_case, call, type, name, pluginNames) => {
  expect(classifyToolCall(call)).toEqual({ calls: [{ type, name }], pluginNames });
});

it('counts no call of the skill tool without a name', () => {
  const nothing = { calls: [], pluginNames: [] };
  expect(classifyToolCall({ name: 'Skill', input: {} })).toEqual(nothing);
  expect(classifyToolCall({ name: 'Skill', input: { skill: 'kit:' } })).toEqual(nothing);
});

it.each([
  ['Write', { file_path: '/a' }, ['/a']],
  ['Edit', { file_path: '' }, []],
  ['Read', { file_path: '/a' }, []],
  [
    'mcp__nk-builtin__nuvikwork_file_present_files',
    { files: ['/a', { path: '/b' }, { file_path: '/c', path: '/d' }, {}] },
    ['/a', '/b', '/c'],
  ],
  [
    'mcp__nk-builtin__nuvikwork_channel_send_media',
    { files: [{ path: '/b' }], images: ['/a'] },
    ['/a', '/b'],
  ],
  ['Write', 'text', []],
])('finds the files of %s with %o', (name, input, paths) => {
  expect(extractToolArtifactPaths({ name, input })).toEqual(paths);
});
