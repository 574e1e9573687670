import { expect, test } from 'vitest';
import type { RuntimeModeEntry } from './mode-entry.ts';
import { normalizeRuntimeModes, selectRuntimeMode } from './runtime-modes.ts';

function entry(id: string, changes: object = {}): RuntimeModeEntry {
  const runtime = { sessions: { policy: { namespace: id } } };
  return { id, name: { default: id }, order: 1, runtime, ...changes };
}

const namespace = (value: string) => ({ runtime: { sessions: { policy: { namespace: value } } } });
const prompt = (systemPrompt: object) => ({ agentCustomization: { systemPrompt } });
const enterprise = { audiences: ['enterpriseStandard'] };

test.each<[string, RuntimeModeEntry[]]>([
  ['应用模式目录不能是空数组', []],
  [
    'modes[0] 的 id "A" 非法：须匹配 ^[a-z][a-z0-9-]*$ 且长度不超过 32',
    [entry('A', namespace('a'))],
  ],
  [
    'modes[1]（id=b）的 name.default 必须是非空字符串',
    [entry('a'), entry('b', { name: { default: ' ' } })],
  ],
  ['modes[0]（id=a）的 order 必须是有限整数，实际为 1.5', [entry('a', { order: 1.5 })]],
  [
    'modes[0]（id=a）的 agentCustomization.systemPrompt.url 必须是公开 HTTPS 地址（不含凭据与 hash）',
    [entry('a', prompt({ source: 'json', url: 'http://a.example' }))],
  ],
  [
    'modes[0]（id=a）的 agentCustomization.builtinSkills 含非法技能文件夹名："../b"',
    [entry('a', { agentCustomization: { builtinSkills: ['../b'] } })],
  ],
  [
    'modes[0]（id=a）的 audiences 不能是空数组：空集等于声明了一个永不可选的模式',
    [entry('a', { audiences: [] })],
  ],
  [
    'modes[0]（id=a）的 audiences 含重复取值 "personal"',
    [entry('a', { audiences: ['personal', 'personal'] })],
  ],
  [
    'modes[0]（id=a）的 audienceExclusions 含非法取值 "x"：只能取 torvaneOrganization',
    [entry('a', { audienceExclusions: ['x'] })],
  ],
  [
    'modes[0]（id=a）的 runtime.sessions.policy.namespace "a-b" 非法：必填且须匹配 ^[a-z][a-z0-9_]*$',
    [entry('a', namespace('a-b'))],
  ],
  ['modes[0] 的 id undefined 非法', [entry('a', { id: undefined })]],
  ['modes[0]（id=a）的 name.default 必须是非空字符串', [entry('a', { name: { default: 1 } })]],
  [
    'modes[0]（id=a）的 audiences 必须是数组，实际为 "personal"',
    [entry('a', { audiences: 'personal' })],
  ],
  [
    'modes[0]（id=a）的 agentCustomization.builtinSkills 必须是字符串数组',
    [entry('a', { agentCustomization: { builtinSkills: 'x' } })],
  ],
  [
    'modes[0]（id=a）的 agentCustomization.builtinSkills 含非法技能文件夹名：1',
    [entry('a', { agentCustomization: { builtinSkills: [1] } })],
  ],
  [
    'modes[0]（id=a）的 agentCustomization.systemPrompt.source undefined 非法',
    [entry('a', prompt({ url: 'https://a.example' }))],
  ],
  ['modes[0]（id=a）的 industryAccessField null 非法', [entry('a', { industryAccessField: null })]],
  ['modes[1] 的 id a 与 modes[0] 重复', [entry('a'), entry('a', namespace('b'))]],
  [
    'isDefault 至多一项，模式 a / b 同时声明为默认模式',
    [entry('a', { isDefault: true }), entry('b', { isDefault: true })],
  ],
  [
    '模式 a 与 b 的 sessions.policy.namespace 同为 a，会话数据会混在一起',
    [entry('a'), entry('b', namespace('a'))],
  ],
  [
    '非可热切模块 tracking 在模式 a 与 b 之间不一致；该模块在启动期读取或与登录身份绑定，运行时切换不会生效',
    [entry('a'), entry('b', { runtime: { ...namespace('b').runtime, tracking: {} } })],
  ],
  [
    '模式 b 声明了 enterpriseStandard 受众，必须同时声明 industryAccessField；缺该字段会让模式对全部企业静默放开',
    [entry('a', enterprise), entry('b', enterprise)],
  ],
])('refuses a directory: %s', (problem, entries) => {
  expect(() => normalizeRuntimeModes(entries, {})).toThrow(`应用模式配置非法：${problem}`);
});

test('sorts the modes, layers their settings and falls back to the default one', () => {
  const sharedDefaults = { agent: { policy: { vzxStrictReadControl: false } } };
  const directory = normalizeRuntimeModes(
    [entry('c', { order: 2, isDefault: true }), entry('b'), entry('a')],
    sharedDefaults,
  );
  expect(directory.modes.map(({ id }) => id)).toEqual(['a', 'b', 'c']);
  expect(directory.modes[0]?.runtime).toEqual({ ...sharedDefaults, ...namespace('a').runtime });
  expect(directory.modes[0]?.audiences).toEqual(['personal']);
  expect(selectRuntimeMode(directory, 'b').id).toBe('b');
  expect(selectRuntimeMode(directory, 'gone').id).toBe('c');
});

test('the defaults of a mode override the baseline and yield to the mode itself', () => {
  const text = (values: Record<string, string>) => ({ homepage: { text: values } });
  const { modes } = normalizeRuntimeModes(
    [entry('a', { runtime: { ...namespace('a').runtime, ...text({ z: 'own' }) } }), entry('b')],
    text({ x: 'shared', y: 'shared', z: 'shared' }),
    { a: text({ y: 'default', z: 'default' }) },
  );
  expect(modes.map(({ runtime }) => runtime.homepage?.text)).toEqual([
    { x: 'shared', y: 'default', z: 'own' },
    { x: 'shared', y: 'shared', z: 'shared' },
  ]);
});

test('a profile without modes is one mode with its own settings only', () => {
  const runtime = { ...namespace('old').runtime };
  const { modes } = normalizeRuntimeModes(runtime, { tracking: {} });
  expect(modes).toMatchObject([{ id: 'standard', isDefault: true, sessionNamespace: 'old' }]);
  expect(modes[0]?.runtime).toBe(runtime);
});
