import { expect, test } from 'vitest';
import { resolveManualCompactionTurn } from './manual-compaction.ts';
import {
  extractCronTaskIdFromToolOutput,
  hasMcpToolResultImage,
  parseTerminalMediaGenerationToolError,
  resolveA2uiAdaptorToolName,
} from './tool-output-readers.ts';

test.each([
  ['[Image content received]', true],
  ['[image content received]', false],
  [[{ text: '  read IMAGE: a.png' }], true],
  [[{ type: 'image' }], true],
  [{ type: 'image' }, false],
])('%j holds an image: %s', (content, expected) => {
  expect(hasMcpToolResultImage(content)).toBe(expected);
});

test('only a trusted tool can report a terminal media error', () => {
  const output = {
    success: false,
    terminal: true,
    retryable: false,
    error_code: ' 402 ',
    error: ' No ',
  };
  const parse = (tool: string, more = {}) =>
    parseTerminalMediaGenerationToolError(tool, { ...output, ...more }, (name) => name === 'draw');
  expect(parse('draw')).toEqual({ errorCode: 402, errorMessage: 'No' });
  expect([
    parse('other'),
    parse('draw', { retryable: true }),
    parse('draw', { error_code: '4a' }),
  ]).toEqual([null, null, null]);
});

test('finds the real tool and the scheduled task behind their wrappers', () => {
  const toolName = 'mcp__nk-builtin__nuvikwork_mcp_tool_call';
  const calls = [{ toolName, input: { toolName: 'mail' } }, { toolName }, { toolName: 'Read' }];
  expect(calls.map(resolveA2uiAdaptorToolName)).toEqual(['mail', null, 'Read']);
  const result = { success: true, task: { id: '7' } };
  const text = JSON.stringify(result);
  const outputs = [result, text, { content: [{ text }] }, { ...result, success: false }];
  expect(outputs.map(extractCronTaskIdFromToolOutput)).toEqual(['7', '7', '7', undefined]);
});

test('a compaction needs an engine that supports it', () => {
  expect(resolveManualCompactionTurn({ harness: 'codex' })).toEqual({
    isManualCompactRequest: false,
  });
  expect(() => resolveManualCompactionTurn({ harness: 'zid', controlAction: 'compact' })).toThrow(
    'Manual compaction is not supported by Harness zid',
  );
});
