import { expect, test } from 'vitest';
import { resolveManualCompactionTurn } from './manual-compaction.ts';
import { hasMcpToolResultImage, resolveA2uiAdaptorToolName } from './tool-output-readers.ts';

test.each([
  ['[Image content received]', true],
  ['[image content received]', false],
  [[{ text: '  read IMAGE: a.png' }], true],
  [[{ type: 'image' }], true],
  [{ type: 'image' }, false],
])('%j holds an image: %s', (content, expected) => {
  expect(hasMcpToolResultImage(content)).toBe(expected);
});

test('finds the real tool and the scheduled task behind their wrappers', () => {
  const toolName = 'mcp__nk-builtin__nuvikwork_mcp_tool_call';
  const calls = [{ toolName, input: { toolName: 'mail' } }, { toolName }, { toolName: 'Read' }];
  expect(calls.map(resolveA2uiAdaptorToolName)).toEqual(['mail', null, 'Read']);
});

test('a compaction needs an engine that supports it', () => {
  expect(resolveManualCompactionTurn({ harness: 'codex' })).toEqual({
    isManualCompactRequest: false,
  });
  expect(() => resolveManualCompactionTurn({ harness: 'zid', controlAction: 'compact' })).toThrow(
    'Manual compaction is not supported by Harness zid',
  );
});
