import { expect, test } from 'vitest';
import {
  extractStructuredSteerRuntimeMentions,
  findMissingSteerRuntimeCapability,
} from './runtime-mentions.ts';

test('a running turn must have what a message for it mentions', () => {
  const text =
    '@[mcp-server:kpw:Workspace] @[skill:pdf] @[skill:pdf] @[plugin:a:b:Kit] @[mcp-server:mail:My mail]';
  const mentions = extractStructuredSteerRuntimeMentions(text);
  expect(mentions).toEqual({
    pluginFolderNames: ['a:b'],
    skillNames: ['kpw', 'pdf'],
    mcpServerNames: ['mail'],
  });
  const offer = {
    pluginFolderNames: ['a:b'],
    skillNames: ['pdf', 'kpw'],
    currentMcpToolNames: ['mail__send'],
  };
  const isAvailable = (server: string, tools: readonly string[]) =>
    tools.some((tool) => tool.startsWith(`${server}__`));
  const missing = (changes: Partial<Parameters<typeof findMissingSteerRuntimeCapability>[1]>) =>
    findMissingSteerRuntimeCapability(mentions, { ...offer, ...changes }, isAvailable);
  expect(missing({})).toBeUndefined();
  expect(missing({ pluginFolderNames: [], skillNames: [] })).toEqual({
    kind: 'plugin',
    name: 'a:b',
  });
  expect(missing({ skillNames: ['kpw'] })).toEqual({ kind: 'skill', name: 'pdf' });
  expect(missing({ currentMcpToolNames: [] })).toEqual({ kind: 'mcp-server', name: 'mail' });
  expect(missing({ currentMcpToolNames: [], resolveHostCliMention: () => true })).toBeUndefined();
  expect(missing({ resolveHostCliMention: () => false })?.name).toBe('mail');
});
