import { createParser } from 'eventsource-parser';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { messageStreamEventSchema } from '#shared/model-api/messages.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { startTestBackend, type TestBackend } from '../test-backend.ts';
import type { ModelAnswerInput } from './model-answer.ts';

let backend: TestBackend;
beforeAll(async () => {
  backend = await startTestBackend();
});
afterAll(() => backend.close());

function send(body: object, signal?: AbortSignal): Promise<Response> {
  return backend.fetch(`${serviceOrigins.models}/v1/messages`, {
    method: 'POST',
    headers: { 'x-api-key': backend.signIn().modelKey, 'content-type': 'application/json' },
    body: JSON.stringify({ model: 'practice', max_tokens: 1000, ...body }),
    signal,
  });
}

/** Streams an answer and returns its text, its events and how the stream ended. */
async function follow(question: string, signal?: AbortSignal) {
  const answer = await send(
    { stream: true, messages: [{ role: 'user', content: question }] },
    signal,
  );
  const seen = { text: '', events: [] as string[], end: 'closed' };
  const parser = createParser({
    onEvent({ data }) {
      const event = messageStreamEventSchema.parse(JSON.parse(data));
      seen.events.push(event.type);
      if (event.type === 'content_block_delta' && event.delta.type === 'text_delta') {
        seen.text += event.delta.text;
      }
    },
  });
  const decoder = new TextDecoder();
  try {
    for await (const piece of answer.body as ReadableStream<Uint8Array>) {
      parser.feed(decoder.decode(piece, { stream: true }));
    }
  } catch {
    seen.end = signal?.aborted ? 'silent' : 'broken';
  }
  return seen;
}

test.for(['Good morning', 'Write a letter from the two notes in this folder'])(
  'asked "%s", the practice model says what it is and how to connect a real one',
  async (question) => {
    const { text: answer } = await follow(question);
    expect(answer).toMatch(/practice model[^]*Add a model/);
  },
);

test('a title request does not use up an arranged answer', async () => {
  backend.models.arrange([{ text: 'Arranged' }]);
  const title = await send({
    system: 'Write a short title for the request.',
    messages: [{ role: 'user', content: 'Compare the offers:\nof three suppliers' }],
  });
  expect(await title.json()).toMatchObject({ content: [{ text: 'Compare the offers' }] });
  expect(await follow('Hello')).toMatchObject({ text: 'Arranged' });
});

test('a stream is complete and in order', async () => {
  backend.models.arrange([
    {
      thinking: 'Hm',
      text: ['One ', 'two'],
      toolCalls: [{ name: 'Bash', input: { command: 'ls' } }],
    },
  ]);
  const seen = await follow('Count');
  expect(seen.text).toBe('One two');
  const block = (deltas: number) => [
    'content_block_start',
    ...Array.from({ length: deltas }, () => 'content_block_delta'),
    'content_block_stop',
  ];
  expect(seen.events).toEqual([
    'message_start',
    'ping',
    ...block(1),
    ...block(2),
    ...block(1),
    'message_delta',
    'message_stop',
  ]);
});

test.for<[ModelAnswerInput, { text: string; end: string; last: string }]>([
  [
    { text: 'Half', end: 'cut' },
    { text: 'Half', end: 'broken', last: 'content_block_delta' },
  ],
  [
    { text: 'Half', end: 'hang' },
    { text: 'Half', end: 'silent', last: 'content_block_delta' },
  ],
  [
    { text: 'Half', end: 'error' },
    { text: 'Half', end: 'closed', last: 'error' },
  ],
])('a stream that ends with %o', async ([answer, expected]) => {
  backend.models.arrange([answer]);
  const timeout = answer.end === 'hang' ? AbortSignal.timeout(1000) : undefined;
  const seen = await follow('Go on', timeout);
  expect({ text: seen.text, end: seen.end, last: seen.events.at(-1) }).toEqual(expected);
});

test.for([401, 402, 429, 500, 529])('the gateway fails with %i on request', async (status) => {
  backend.models.arrange([{ error: { status, retryAfterSeconds: 2 } }]);
  const answer = await send({ messages: [{ role: 'user', content: 'Hello' }] });
  expect(answer.status).toBe(status);
  expect(answer.headers.get('retry-after')).toBe('2');
  expect(await answer.json()).toMatchObject({ type: 'error' });
});

test('a request without a valid model key is rejected', async () => {
  const { accessToken, modelKey } = backend.signIn();
  backend.accounts.expireTokens();
  for (const key of ['', 'nonsense', accessToken, modelKey]) {
    const answer = await backend.fetch(`${serviceOrigins.models}/v1/messages`, {
      method: 'POST',
      headers: { authorization: `Bearer ${key}` },
      body: '{}',
    });
    expect(answer.status).toBe(401);
  }
});
