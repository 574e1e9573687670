import { writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { callModel } from './call-model.ts';
import { ThinkTags } from './model/formats/think-tags.ts';
import type { ModelSettings } from './options.ts';
import { startModelServer } from './test/model-server.ts';
import { openSession } from './test/open-session.ts';
import type { Answer, Quirks } from './test/scripted-answer.ts';

const ownModel = (url: string, style: ModelApiFormat, id = 'served'): ModelSettings => ({
  id,
  contextWindow: 1_000_000,
  maxOutputTokens: 4000,
  reasoningEffort: 'low',
  ownKey: { payload: { provider: 'custom', style, url, model: 'served', api_key: 'k' }, fetch },
});

async function connect(format: ModelApiFormat, script: Answer[], quirks: Quirks = {}) {
  const server = await startModelServer(script, quirks);
  const place = { url: server.baseUrl, format, id: 'served' };
  const session = await openSession(temporaryDirectory(), 'http://127.0.0.1:1', {
    requestLimits: { maxAttempts: 1, silenceLimit: 200 },
    model: () => ownModel(place.url, place.format, place.id),
  });
  writeFileSync(path.join(session.cwd, 'a.txt'), 'apples');
  return { server, session, place };
}

const read = { calls: [{ name: 'Read', input: { file_path: 'a.txt' } }] };

test.for<[ModelApiFormat, Quirks]>([
  ['anthropic', { like: 'llama.cpp' }],
  ['openai_responses', { like: 'llama.cpp' }],
  ['openai', { like: 'Mistral' }],
  ['openai', { thinksInText: true }],
])('calls tools in the format %s on a server with %o', async ([format, quirks]) => {
  const thinking = 'A file.';
  const script = [
    { ...read, thinking },
    { thinking, text: 'Apples.' },
  ];
  const { server, session } = await connect(format, script, quirks);
  expect(await session.turn('What is in a.txt?')).toMatchObject({ result: 'Apples.' });
  expect(server.received[1]?.text).toContain('apples');
});

test('a Mistral model reads a picture and goes on with the tool calls of another model', async () => {
  const { server, session, place } = await connect('anthropic', [read, { text: 'Apples.' }]);
  await session.turn('Read a.txt');
  const picture = { calls: [{ name: 'Read', input: { file_path: 'scan.png' } }] };
  const mistral = await startModelServer([picture, { text: 'Red.' }], { like: 'Mistral' });
  Object.assign(place, { url: mistral.baseUrl, format: 'openai' });
  const create = { width: 8, height: 8, channels: 3, background: 'red' } as const;
  await sharp({ create }).png().toFile(path.join(session.cwd, 'scan.png'));
  expect(await session.turn('Look')).toMatchObject({ result: 'Red.' });
  expect(server.received).toHaveLength(2);
});

test('a conversation goes on after tool calls with ids that only their own server accepts', async () => {
  const script = [read, { text: 'Apples.' }];
  const { server, session, place } = await connect('anthropic', script, { like: 'Kimi' });
  await session.turn('Read a.txt');
  expect(server.received[1]?.text).toContain('"id":"functions.Read:1"');
  const strict = await startModelServer([{ text: 'Still apples.' }]);
  place.url = strict.baseUrl;
  place.id = 'other';
  expect(await session.turn('Again')).toMatchObject({ result: 'Still apples.' });
});

test.for<[string, Answer]>([
  ['breaks off', { text: 'The total is', finishReason: 'insufficient_system_resource' }],
  ['stops for a tool without a call', { text: 'I look.', finishReason: 'tool_calls' }],
])('an answer that %s is not taken for a whole one', async ([, answer]) => {
  const { session } = await connect('openai', [answer]);
  expect(await session.turn('Add it up')).toMatchObject({ is_error: true });
});

test.for([
  // The first rejection teaches the size of the window, for which the estimate still seems to fit.
  [2, 'Your request exceeded model token limit: 262144 (requested: 291351)'],
  [2, 'InvalidParameter: Range of input length should be [1, 129024]'],
  [1, 'Prompt exceeds max length'],
] as const)('summarises the conversation after %d times "%s"', async ([times, error]) => {
  const long = { text: 'word '.repeat(10_000) };
  const rejections = Array.from({ length: times }, () => ({ status: 400, error }));
  const script = [long, ...rejections, { text: 'A summary.' }, { text: 'Go on.' }];
  const { session } = await connect('openai', script);
  await session.turn('Write');
  expect(await session.turn('More')).toMatchObject({ result: 'Go on.' });
});

test("a conversation goes on with the same model of another account, without that one's reasoning", async () => {
  const first = [{ ...read, thinking: 'Hm.' }, { text: 'Apples.' }];
  const { session, place } = await connect('openai_responses', first);
  await session.turn('Read a.txt');
  const error = 'The encrypted content gAAA could not be verified.';
  const second = await startModelServer([
    { status: 400, error },
    { ...read, thinking: 'Own.' },
    { text: 'Here.' },
    { text: 'Still here.' },
  ]);
  place.url = second.baseUrl;
  expect(await session.turn('Again')).toMatchObject({ result: 'Here.' });
  expect(await session.turn('Again')).toMatchObject({ result: 'Still here.' });
  const sent = second.received.map(({ text }) => text.match(/"encrypted-\d+"/g) ?? []);
  expect(sent).toEqual([['"encrypted-1"'], [], ['"encrypted-2"'], ['"encrypted-2"']]);
});

test('waits for a local model that reads for long, but asks a silent provider again', async () => {
  const server = await startModelServer([{ text: 'Hello.' }, { text: 'Hello again.' }]);
  const ask = async (address: string, ownFetch: typeof fetch) => {
    const { ownKey, ...model } = ownModel(address, 'openai');
    const requestLimits = { silenceLimit: 100, retryDelay: 1 };
    const own = { ...model, ownKey: { ...ownKey!, fetch: ownFetch } };
    return (await callModel({ model: own, prompt: 'Hi', requestLimits })).text;
  };
  const readSlowly: typeof fetch = async (...request) => {
    await new Promise((resolve) => setTimeout(resolve, 500));
    return fetch(...request);
  };
  expect(await ask(server.baseUrl, readSlowly)).toBe('Hello.');

  let attempts = 0;
  const loseFirst: typeof fetch = (_url, init) =>
    ++attempts === 1 ? new Promise(() => {}) : fetch(`${server.baseUrl}/v1/chat/completions`, init);
  expect(await ask('https://models.example', loseFirst)).toBe('Hello again.');
});

test('does not wait for ever for a server that only sends pings', async () => {
  const { baseUrl } = await startModelServer([{ onlyPings: true }]);
  const requestLimits = { silenceLimit: 50 };
  const request = { model: ownModel(baseUrl, 'openai'), prompt: 'Hi', requestLimits };
  await expect(callModel(request)).rejects.toMatchObject({ kind: 'timeout' });
});

test('separates the reasoning from the text wherever the pieces end', () => {
  const split = (answer: string) => {
    const tags = new ThinkTags();
    const pieces = Array.from(answer).map((letter) => tags.split(letter, false));
    const all = [...pieces, tags.split('', true)];
    return [all.map(({ reasoning }) => reasoning).join(''), all.map(({ text }) => text).join('')];
  };
  expect(split('<think>Is 1 < 2?</think>\n\nYes.')).toEqual(['Is 1 < 2?', 'Yes.']);
  expect(split('<thinking> is a tag, like </think>.')).toEqual([
    '',
    '<thinking> is a tag, like </think>.',
  ]);
  expect(split('<th')).toEqual(['', '<th']);
});
