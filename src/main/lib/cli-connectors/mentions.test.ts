import { expect, test } from 'vitest';
import { DEFAULT_TURN_POLICY, type TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { buildToolHints } from './mentions.ts';
import type { ToolMention } from './tool-owner.ts';

const tool = (id: string, commands: string[], skills: string[]): ToolMention => ({
  id,
  name: id.toUpperCase(),
  commands,
  listSkillNames: async () => skills,
});
const tools = [
  tool('lark', ['lark-cli'], ['lark']),
  tool('wecom', [], []),
  tool('orders', ['orders'], []),
];

const hint = async (text: string, policy: Partial<TurnPolicy> = {}, literal = false) => {
  const parts = [{ type: 'text' as const, text, literal }];
  const all = await buildToolHints(parts, { ...DEFAULT_TURN_POLICY, ...policy }, async () => tools);
  return all.join('\n');
};

test.each([
  ['@[mcp-server:lark:Lark]', {}, /"LARK".*"lark-cli".*"lark".*through Bash/],
  ['@[mcp-server:lark]', { executionEnvironment: 'vm' }, /Invoke the appropriate Skill/],
  ['@[mcp-server:orders:Orders]', {}, /"orders".*--help/],
  ['@[mcp-server:wecom:WeCom]', {}, /"WECOM", but it is not currently available/],
  ['@[mcp-server:lark:Lark]', { disallowedTools: ['Bash'] }, /not currently available/],
  ['@[mcp-server:lark:Lark]', { requester: 'guest' }, /not currently available/],
  ['@[mcp-server:mail:Mail] @[skill:lark] lark', {}, /^$/],
] as const)('%s with %j tells the agent %s', async (text, policy, expected) => {
  expect(await hint(text, policy)).toMatch(expected);
  expect(await hint(text, policy, true)).toBe('');
});
