import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import type { ModelFailureKind } from './model/model-failure.ts';
import { startModelServer } from './test/model-server.ts';
import type { Answer } from './test/scripted-answer.ts';
import { openSession } from './test/open-session.ts';

const again = (answer: Answer): Answer[] => [answer, answer, answer];

test.each<{
  name: string;
  answers: Answer[];
  kind: ModelFailureKind;
  reason: string;
  requests: number;
}>([
  {
    name: 'signed out',
    answers: [{ status: 401, error: 'no' }],
    kind: 'authentication-required',
    reason: 'no',
    requests: 1,
  },
  {
    name: 'no credit',
    answers: [{ status: 402 }],
    kind: 'credit-exhausted',
    reason: 'HTTP 402',
    requests: 1,
  },
  {
    name: 'no credit, reported as a bad request',
    answers: [{ status: 400, error: 'Your credit balance is too low to access the API.' }],
    kind: 'credit-exhausted',
    reason: 'credit balance is too low',
    requests: 1,
  },
  {
    name: 'an error body of another shape',
    answers: [{ status: 422, body: '{"detail":"No chat template"}' }],
    kind: 'invalid-request',
    reason: 'No chat template',
    requests: 1,
  },
  {
    name: 'the output limit four times in a row',
    answers: Array.from({ length: 4 }, () => ({ text: 'More', stopReason: 'max_tokens' })),
    kind: 'runtime-limit',
    reason: 'incomplete',
    requests: 4,
  },
  {
    name: 'an answer that does not end',
    answers: [{ text: 'x'.repeat(3_000_000) }],
    kind: 'runtime-limit',
    reason: 'incomplete',
    requests: 1,
  },
  {
    name: 'calls that do not end',
    answers: [{ calls: Array.from({ length: 3000 }, () => ({ name: 'Read', input: {} })) }],
    kind: 'runtime-limit',
    reason: 'incomplete',
    requests: 1,
  },
  {
    name: 'the same broken call again and again',
    answers: Array.from({ length: 60 }, () => ({ calls: [{ name: 'Read', input: '{"file' }] })),
    kind: 'runtime-limit',
    reason: 'calls that failed',
    requests: 50,
  },
  {
    name: 'the same look at the same files again and again',
    answers: Array.from({ length: 110 }, () => ({
      calls: [{ name: 'Read', input: { file_path: 'a.txt' } }],
    })),
    kind: 'runtime-limit',
    reason: 'same files',
    requests: 101,
  },
  {
    name: 'too many requests',
    answers: again({ status: 429 }),
    kind: 'rate-limited',
    reason: '',
    requests: 3,
  },
  {
    name: 'told to come back tomorrow',
    answers: [{ status: 429, headers: { 'retry-after': '86400' } }],
    kind: 'rate-limited',
    reason: '',
    requests: 1,
  },
  {
    name: 'broken server',
    answers: again({ status: 500 }),
    kind: 'server-error',
    reason: '',
    requests: 3,
  },
  {
    name: 'always cut off',
    answers: again({ isCut: true }),
    kind: 'network',
    reason: '',
    requests: 3,
  },
  {
    name: 'silent',
    answers: again({ isSilent: true }),
    kind: 'timeout',
    reason: 'silent',
    requests: 2,
  },
  {
    name: 'declined',
    answers: [{ stopReason: 'refusal' }],
    kind: 'content-policy',
    reason: 'declined',
    requests: 1,
  },
])('ends in one clear failure: $name', async ({ answers, kind, reason, requests }) => {
  const server = await startModelServer(answers);
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    requestLimits: {
      maxAttempts: 3,
      retryDelay: 1,
      ...(answers[0]?.isSilent && { silenceLimit: 500 }),
    },
  });
  writeFileSync(path.join(session.cwd, 'a.txt'), 'apples');
  const result = await session.turn('Hello');
  expect(result).toMatchObject({ is_error: true, terminal_reason: kind });
  expect(result.errors?.[0]).toContain(reason);
  expect(server.requests).toHaveLength(requests);
});

test('a server that is not there is a network failure', async () => {
  const session = await openSession(temporaryDirectory(), 'http://127.0.0.1:1');
  expect(await session.turn('Hello')).toMatchObject({ terminal_reason: 'network' });
});

test('transient failures are retried without a trace in the answer', async () => {
  const server = await startModelServer([{ status: 529 }, { isCut: true }, { text: 'Here.' }]);
  const retries: number[] = [];
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    onModelRetry: ({ nextAttempt }) => retries.push(nextAttempt),
  });
  expect((await session.turn('Hello')).result).toBe('Here.');
  expect(retries).toEqual([2, 3]);
  const starts = session.messages.filter(
    (message) => message.type === 'stream_event' && message.event.type === 'message_start',
  );
  expect(starts).toHaveLength(1);
});

test('an answer whose connection breaks off goes on from there, and repeats no step', async () => {
  const bash = (command: string) => ({ name: 'Bash', input: { command } });
  const server = await startModelServer([
    { calls: [bash('echo one >> steps')] },
    { text: 'Half of it, ', calls: [bash('echo two >> steps')], isCut: true },
    { text: 'and more.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  expect((await session.turn('Hello')).result).toBe('Half of it, and more.');
  expect(readFileSync(path.join(session.cwd, 'steps'), 'utf8')).toBe('one\n');
  expect(server.requests[2]?.messages.slice(-2)).toMatchObject([
    { role: 'assistant', content: [{ text: 'Half of it, ' }] },
    { content: [{ text: expect.stringContaining('Go on where it stopped') }] },
  ]);
  // The call that was not made is no longer shown as running.
  expect(JSON.stringify(session.messages)).toContain('broke off before the call was complete');
});

test('text that has been seen is kept when the connection does not come back', async () => {
  const server = await startModelServer([{ text: 'Half of it', isCut: true }, { text: 'More.' }]);
  const requestLimits = { maxAttempts: 1 };
  const session = await openSession(temporaryDirectory(), server.baseUrl, { requestLimits });
  expect(await session.turn('Hello')).toMatchObject({ is_error: true, terminal_reason: 'network' });
  await session.turn('Go on');
  expect(server.requests[1]?.messages).toMatchObject([
    {},
    { role: 'assistant', content: [{ text: 'Half of it' }] },
    { content: [{ text: 'Go on' }] },
  ]);
});

test('a context that the server finds too long is summarised', async () => {
  const server = await startModelServer([
    { text: 'Hello.' },
    { status: 400, error: 'prompt is too long: 200001 tokens' },
    { text: 'A greeting.' },
    { text: 'Fine.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  await session.turn('Hi');
  expect((await session.turn('How are you?')).result).toBe('Fine.');
});
