import { expect, test } from 'vitest';
import { engineEvent } from '#main/lib/agent-engines/events/engine-event.ts';
import { silentLogger } from '#shared/logger.ts';
import { McpToolResultSidecar } from '../mcp-tool-result-sidecar.ts';
import { normalizeDovriBashResult, normalizeEngineCommandCompletion } from './command-results.ts';
import { coerceAnswer } from './engine-answers.ts';
import { EngineEventToSdkMessage } from './engine-event-converter.ts';
import { applyEngineAffectedResources } from './tool-enrichment.ts';

test("a tool's input is sent once, its images follow its result, and an error closes what is open", () => {
  const converter = new EngineEventToSdkMessage({
    engine: 'opencode',
    sessionId: 'session',
    toHostToolName: (name) => name,
    log: silentLogger,
  });
  converter.convert(engineEvent('ToolCallStart', { toolCallId: 'a', toolName: 'add', input: {} }));
  expect(
    [{}, { n: 1 }, { n: 2 }].map((input) => converter.toolExecuting('a', input).length),
  ).toEqual([0, 1, 0]);
  const blocks = [
    { type: 'text', text: 'Chart' },
    { type: 'image', mimeType: 'image/png', data: 'AAAA' },
  ] as const;
  expect(converter.toolDone('a', 'ignored', false, blocks)).toMatchObject([
    { event: { type: 'content_block_stop' } },
    { message: { content: [{ content: 'Chart\n[Image content received]' }, { type: 'image' }] } },
  ]);
  converter.convert(engineEvent('TextDelta', { messageId: 'm', delta: 'So' }));
  const [stop, result] = converter.error({ message: 'Busy', retryable: false });
  expect(stop).toMatchObject({ event: { type: 'content_block_stop' } });
  expect(result).toMatchObject({ is_error: true, errors: ['Busy'], retryable: false });
  expect(result).not.toHaveProperty('engine_error_code');
});

test.for<[Parameters<typeof coerceAnswer>[0], string | string[] | undefined, unknown]>([
  [{ type: 'string', defaultValue: 'x' }, undefined, 'x'],
  [{ type: 'array', maxItems: 1 }, 'a', ['a']],
  [{ type: 'array', maxItems: 1 }, ['a', 'b'], undefined],
  [{ type: 'boolean' }, 'false', false],
  [{ type: 'integer' }, '', 0],
  [{ type: 'number', maximum: 10 }, '0x10', undefined],
  [{ type: 'string', pattern: String.raw`\d{2}` }, 'a12', 'a12'],
  [{ type: 'string', pattern: '(' }, '(', undefined],
  // A backtracking matcher would never finish this one.
  [{ type: 'string', pattern: '^(a+)+$' }, `${'a'.repeat(200)}!`, undefined],
])('the field %j turns the answer %j into %j', ([field, answer, expected]) => {
  expect(coerceAnswer(field, answer)).toEqual(expected);
});

test('the end of a command is read only from output that states it', () => {
  const metadata = { exit: 0, truncated: false, output: 'all' };
  const completionOf = (output?: string) =>
    normalizeEngineCommandCompletion('opencode', 'Bash', { output, metadata });
  expect(completionOf()).toEqual({
    status: 'exited',
    exitCode: 0,
    combined: 'all',
    truncated: false,
  });
  expect(completionOf('other')).toBeUndefined();
  expect(normalizeDovriBashResult('Bash', { stderr: 'note', exitCode: 0 })).toMatchObject({
    failed: false,
    errorText: 'note',
  });
  expect(normalizeDovriBashResult('Bash', { stdout: '', exitCode: 1.5 })).toBeUndefined();
});

test('inputs gain their affected files and their base directory', () => {
  const resources = [{ path: ' /a ' }, { path: '' }, { path: '/b' }];
  expect(applyEngineAffectedResources('Write', {}, resources)).toEqual({
    file_path: '/a',
    file_paths: ['/a', '/b'],
  });
});

test('complete results find their calls in either order, and equal calls are kept apart', () => {
  const sidecar = new McpToolResultSidecar();
  const turn = { sourceChatId: 'chat', subChatId: 'sub-chat', turnGeneration: 1 };
  const use = (id: string) => ({
    ...turn,
    originalToolUseId: id,
    compositeToolCallId: id,
    sdkToolName: 'mcp__nk-builtin__add',
    input: { a: 1, b: 2 },
  });
  const call = { ...turn, adaptorToolName: 'add', arguments: { b: 2, a: 1 } };
  sidecar.activateTurnGeneration(turn);
  sidecar.storeToolResultForCall({ ...call, result: 'early' });
  for (const id of ['one', 'two', 'three']) sidecar.registerPendingToolUse(use(id));
  expect([1, 2, 3].map(() => sidecar.claimToolUse(call))).toEqual(['two', 'three', undefined]);

  sidecar.storeToolResultForCall({
    ...call,
    toolCallId: 'three',
    result: { structuredContent: { rows: 99 } },
  });
  sidecar.storeToolResultForCall(
    { ...call, toolCallId: 'three', result: { structuredContent: { rows: 1 } } },
    'preview',
  );
  expect(
    ['one', 'two', 'three', 'three'].map((id) => sidecar.takeToolResultRecovery(use(id))?.result),
  ).toEqual(['early', undefined, { structuredContent: { rows: 99 } }, undefined]);
});
