import { expect, test } from 'vitest';
import { isTruncationEnvelope, unserializable } from './clean-values.ts';
import { enforceFrameBudget, OUTBOUND_EVENT_BYTES } from './frame-budget.ts';
import { OUTBOUND_TEXT_LIMIT } from './outbound-text.ts';
import { createProjectionContext } from './projection-context.ts';
import { compactPreview, diagnosticValue, projectToolPreview } from './tool-preview.ts';

const context = createProjectionContext({
  sessionId: 'task',
  subChatId: 'sub-chat',
  workspaceId: 'ws_1',
  workspaceRoot: '/home/alice/site',
  homeDirectory: '/home/alice',
  memoryDirectory: '/home/alice/.agent/memory',
});
const preview = (value: unknown) => projectToolPreview(value, context, 'Bash');
const lengthOf = (value: unknown) => JSON.stringify(value).length;

const envelope = { truncated: true, reason: 'preview-budget', omittedBytes: 1 };

test.each([
  [{ truncated: true, reason: 'event-budget', omittedBytes: 10 }, true],
  [{ truncated: true, reason: 'event-budget', omittedBytes: 10, text: 'x' }, false],
  [{ truncated: true, reason: 'event-budget', omittedBytes: -1 }, false],
  [unserializable, true],
  [{ ...unserializable, omittedBytes: 1 }, false],
  [{ ...envelope, text: 'a⟨truncated 5 characters⟩b' }, true],
  [{ ...envelope, text: 'ab' }, false],
])('%o is an envelope: %s', (value, expected) => {
  expect(isTruncationEnvelope(value)).toBe(expected);
});

const budget = { stringChars: 10, collectionItems: 5, depth: 3, keyChars: 20 };
const compact = (value: unknown, change = {}) =>
  compactPreview(value, { ...budget, ...change }, 'short');

test('a list keeps its ends, and a record its small fields and how the tool ran', () => {
  expect(compact(Array.from({ length: 1000 }, (_, index) => index))).toEqual([
    0,
    1,
    2,
    { summary: 'short', omittedItems: 995 },
    998,
    999,
  ]);
  const fields = Object.fromEntries(Array.from({ length: 20 }, (_, index) => [`f${index}`, index]));
  const shortened = compact({ ...fields, exitCode: 1 }, { collectionItems: 4 });
  expect(Object.entries(shortened as object)).toEqual([
    ['exitCode', 1],
    ...['f0', 'f1', 'f18', 'f19'].map((name) => [name, fields[name]]),
    ['summary', { summary: 'short', omittedFields: 16 }],
  ]);
  expect(compact({ a: 'b', n: 1 })).toEqual({ a: 'b', n: 1 });
  expect(compact({ summary: {} })).toEqual({
    summary: {},
    _summary: { summary: 'short', omittedFields: 0 },
  });
});

test.each([
  ['x'.repeat(126), 'x'.repeat(126)],
  [0, undefined],
  [false, undefined],
  [' ', undefined],
  [[], undefined],
  [[1, 2], { present: true, items: 2 }],
  [{ message: 'No', code: 3 }, { message: 'No' }],
  [{ code: 3 }, { present: true }],
])('the diagnostic %j is told as %j', (value, expected) => {
  expect(diagnosticValue(value)).toEqual(expected);
});

test('a long diagnostic is cut until its JSON is short', () => {
  for (const text of ['x'.repeat(200), '\u0001'.repeat(200)])
    expect(lengthOf(diagnosticValue(text))).toBeLessThanOrEqual(128);
});

test('previews hold no secrets and no places, at any depth and in field names', () => {
  let nested: unknown = 'in /home/alice/x';
  for (let depth = 0; depth < 12; depth++) nested = [nested];
  const value = {
    '/home/alice/site/a.ts': { key: 'sk-proj-4f9a8b7c6d5e4f3a2b1c0d9e' },
    path: String.raw`{"cwd":"\/home\/alice\/old"}`,
    uri: 'file:///home/alice/a%20b',
    nested,
    deeper: [nested],
  };
  const expected = {
    './a.ts': { key: '[REDACTED]' },
    path: '{"cwd":"~\\/old"}',
    uri: 'file:~/a%20b',
    nested: JSON.parse(`${'['.repeat(11)}"⟨depth-limit⟩"${']'.repeat(11)}`) as unknown,
    deeper: JSON.parse(`${'['.repeat(11)}"⟨depth-limit⟩"${']'.repeat(11)}`) as unknown,
  };
  expect(preview(value)).toEqual(expected);
});

test('a password is recognised by the name of its field or option', () => {
  const secret = 'hunter2-horse9';
  const value = {
    password: secret,
    env: { DB_PASSWORD: secret },
    args: ['login', '--password', secret, '--user', 'alice'],
    api_key: [secret],
    key: 'Enter',
  };
  const expected = {
    password: '[REDACTED]',
    env: { DB_PASSWORD: '[REDACTED]' },
    args: ['login', '--password', '[REDACTED]', '--user', 'alice'],
    api_key: ['[REDACTED]'],
    key: 'Enter',
  };
  expect(preview(value)).toEqual(expected);
});

test('a value that has no JSON becomes an envelope', () => {
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  expect(preview(undefined)).toBeUndefined();
  expect(preview({ n: 1n })).toEqual(unserializable);
  expect(
    preview(Object.defineProperty({}, 'a', { enumerable: true, get: () => JSON.parse('') })),
  ).toEqual(unserializable);
  expect(JSON.stringify(preview(circular))).toContain('⟨depth-limit⟩');
});

const megabytes = 50;
const line = 'The password is hunter2-horse in /home/alice/secrets.txt 😀\n';
const output = line.repeat((megabytes * 1e6) / line.length);

test.each([
  ['text', output],
  ['command result', { exitCode: 1, stderr: 'No space left', stdout: output }],
  ['list of lines', output.split('\n')],
  ['picture', { data: new Uint8Array(megabytes * 1e6) }],
  ['single word', { exitCode: 1, stdout: 'a'.repeat(megabytes * 1e6) }],
])('a result of 50 MB fits and is clean: %s', (_name, value) => {
  const text = JSON.stringify(preview(value));
  expect(text.length).toBeLessThan(OUTBOUND_TEXT_LIMIT + 8000);
  expect(text).not.toMatch(/alice|hunter2|\\ud/);
});

test('a long result still tells how the tool ran', () => {
  const result = preview({ stdout: output, stderr: 'No space left', exitCode: 1 });
  expect(result).toMatchObject({ exitCode: 1, stderr: 'No space left' });
  const samples = ['No space left'];
  expect(JSON.stringify(result)).toContain(JSON.stringify({ recordCount: 1, samples }));
});

test('a frame keeps everything but its one long text', () => {
  const text = '😀'.repeat(OUTBOUND_EVENT_BYTES);
  const update = { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } };
  const frame = { jsonrpc: '2.0', method: 'session/update', params: { sessionId: 's', update } };
  const small = enforceFrameBudget(frame);
  expect(lengthOf(small)).toBeLessThan(OUTBOUND_EVENT_BYTES);
  const cut = expect.stringMatching(/^(?:😀)+⟨truncated \d+ characters⟩(?:😀)+$/u) as string;
  expect(small).toEqual({
    ...frame,
    params: { sessionId: 's', update: { ...update, content: { type: 'text', text: cut } } },
  });
  expect(frame.params.update.content.text).toBe(text);
  expect(enforceFrameBudget(small)).toBe(small);
});

test('previews are left out before texts are cut, and countless small values after them', () => {
  const update = { sessionUpdate: 'tool_call_update', toolCallId: 'c', status: 'completed' };
  const frameOf = (more: object) => ({
    jsonrpc: '2.0',
    id: 7,
    params: { sessionId: 's', update: { ...update, ...more } },
  });
  const title = 'x'.repeat(500);
  expect(enforceFrameBudget(frameOf({ title, rawOutput: 'y'.repeat(2000) }), 1000)).toEqual(
    frameOf({ title }),
  );
  const numbers = Array.from({ length: 1000 }, () => 1);
  expect(enforceFrameBudget(frameOf({ numbers }), 1000)).toEqual({
    ...frameOf({}),
    params: {
      ...frameOf({}).params,
      truncated: true,
      reason: 'event-budget',
      omittedBytes: lengthOf(frameOf({ numbers })),
    },
  });
});
