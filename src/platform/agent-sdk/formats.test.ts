import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { describe, expect, test } from 'vitest';
import { McpServer } from '@modelcontextprotocol/server';
import { type ModelApiFormat, modelApiFormatSchema } from '#shared/model-api/model-api-format.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { callModel } from './call-model.ts';
import type { ModelSettings, QueryOptions } from './options.ts';
import { type ModelServerOptions, startModelServer } from './test/model-server.ts';
import { type TestSession, openSession } from './test/open-session.ts';
import type { Answer } from './test/scripted-answer.ts';

const apiKey = 'the-secret-key';
const read = (file: string) => ({ name: 'Read', input: { file_path: file } });

function ownModel(style: ModelApiFormat, url: string, key = apiKey): ModelSettings {
  return {
    id: 'served',
    contextWindow: 100_000,
    maxOutputTokens: 4000,
    thinkingBudget: 1024,
    reasoningEffort: 'low',
    ownKey: { payload: { provider: 'custom', style, url, model: 'served', api_key: key }, fetch },
  };
}

/** Opens a session on an own-key model. Its gateway is unreachable, and asking for its credentials fails. */
async function connect(
  format: ModelApiFormat,
  script: Parameters<typeof startModelServer>[0],
  serverOptions: ModelServerOptions = {},
  options: Partial<QueryOptions> = {},
) {
  const server = await startModelServer(script, { apiKey, formats: [format], ...serverOptions });
  const session = await openSession(temporaryDirectory(), 'http://127.0.0.1:1', {
    model: () => ownModel(format, server.baseUrl),
    auth: () => Promise.reject(new Error('The gateway was asked')),
    ...options,
  });
  writeFileSync(path.join(session.cwd, 'a.txt'), 'apples');
  writeFileSync(path.join(session.cwd, 'b.txt'), 'bananas');
  const rejections = () => server.received.flatMap(({ rejection }) => rejection ?? []);
  return { server, session, rejections };
}

function answerBlocks({ messages }: TestSession) {
  return messages.flatMap((sent) => (sent.type === 'assistant' ? sent.message.content : []));
}

async function writeImage({ cwd }: TestSession): Promise<void> {
  const create = { width: 8, height: 8, channels: 3, background: 'red' } as const;
  await sharp({ create }).png().toFile(path.join(cwd, 'scan.png'));
}

describe.each(modelApiFormatSchema.options)('the format %s', (format) => {
  test('runs a turn with reasoning, parallel calls and an image in a result', async () => {
    const calls = [read('a.txt'), read('scan.png')];
    const { server, session, rejections } = await connect(
      format,
      [
        { thinking: 'Read both.', text: 'One moment.', calls },
        { text: 'All done.' },
        { text: 'Bye.' },
      ],
      { wantsReasoningBack: true },
    );
    await writeImage(session);
    expect(await session.turn('Look')).toMatchObject({
      result: 'All done.',
      usage: { input_tokens: 20, output_tokens: 10 },
    });
    expect(answerBlocks(session)).toMatchObject([
      { thinking: 'Read both.' },
      { text: 'One moment.' },
      ...calls,
      { text: 'All done.' },
    ]);
    expect(server.received[1]?.text).toMatch(/Read both\..*apples.*"type":"(input_)?image/);
    expect((await session.turn('Thanks')).result).toBe('Bye.');
    expect(rejections()).toEqual([]);
  });

  test.for<[string, Answer, string, string]>([
    ['a stream that ends early', { endsEarly: true }, 'network', 'broke off in the middle'],
    ['a broken connection', { isCut: true }, 'network', ''],
    [
      'an error in the stream',
      { streamError: { type: 'server_error', message: 'CUDA out of memory' } },
      'server-error',
      'CUDA out of memory',
    ],
  ])('reports %s, keeps the text and runs no call', async ([, ending, kind, words]) => {
    const answer = { text: 'Half of it', calls: [read('a.txt')], ...ending };
    const requestLimits = { maxAttempts: 1 };
    const { session } = await connect(format, [answer], {}, { requestLimits });
    const result = await session.turn('Hello');
    expect(result).toMatchObject({ is_error: true, terminal_reason: kind });
    expect(result.errors?.[0]).toContain(words);
    expect(answerBlocks(session)).toEqual([{ type: 'text', text: 'Half of it' }]);
    expect(session.messages.filter(({ type }) => type === 'user')).toEqual([]);
  });

  test('retries an overload that follows only thinking', async () => {
    const streamError = { type: 'overloaded_error', message: 'Overloaded' };
    const { session } = await connect(format, [
      { thinking: 'First try.', streamError },
      { thinking: 'Second try.', text: 'Here.' },
    ]);
    expect((await session.turn('Hello')).result).toBe('Here.');
    expect(answerBlocks(session)).toMatchObject([{ thinking: 'Second try.' }, { text: 'Here.' }]);
  });

  test('continues an answer that reached the output limit, and can be interrupted', async () => {
    const { session } = await connect(format, [
      { text: 'Start', stopReason: 'max_tokens' },
      { text: 'Rest', isSilent: true },
    ]);
    const streaming = session.seen((message) => JSON.stringify(message).includes('Rest'));
    const ending = session.turn('Write');
    await streaming;
    await session.agent.interrupt();
    expect(await ending).toMatchObject({ terminal_reason: 'interrupted' });
  });

  test('adds the brackets that a model has forgotten, unless the answer was cut', async () => {
    const calls = [{ name: 'Write', input: '{"file_path": "new.txt", "content": "{pears"' }];
    const { server, session } = await connect(format, [
      { calls, stopReason: 'max_tokens' },
      { calls },
      { text: 'Done.' },
    ]);
    await session.turn('Write it down');
    expect(server.received[1]?.text).toContain('The input arrived incomplete');
    expect(server.received[2]?.text).toContain('Created new.txt');
    expect(readFileSync(path.join(session.cwd, 'new.txt'), 'utf8')).toBe('{pears');
  });

  test('goes on without images when the server has no vision', async () => {
    const { server, session, rejections } = await connect(
      format,
      [{ calls: [read('scan.png')] }, { text: 'I cannot see it.' }, { text: 'Still not.' }],
      { readsImages: false },
    );
    await writeImage(session);
    expect((await session.turn('Look')).result).toBe('I cannot see it.');
    await session.turn('And now?');
    expect(server.received.at(-1)?.text).toContain('An image that you cannot see');
    expect(rejections()).toHaveLength(1);
  });

  test('makes a single call, and explains a wrong key, format or address', async () => {
    const server = await startModelServer([{ text: 'A title' }], { apiKey, formats: [format] });
    const call = (model: ModelSettings) => callModel({ model, system: 'Be brief.', prompt: 'Hi' });
    expect(await call(ownModel(format, `${server.baseUrl}/v1/`))).toMatchObject({
      text: 'A title',
    });
    await expect(call(ownModel(format, server.baseUrl, 'the-wrong-key'))).rejects.toMatchObject({
      kind: 'setup-required',
      reason: expect.stringContaining('(“Incorrect API key: [API key]”). Check the'),
      source: { http_status: 401 },
    });
    const chinese = ownModel(format, server.baseUrl, 'the-wrong-key');
    await expect(
      call({ ...chinese, ownKey: { ...chinese.ownKey!, language: 'zh' } }),
    ).rejects.toMatchObject({ reason: expect.stringContaining('请检查该模型的 API 密钥') });
    const other = format === 'openai' ? 'anthropic' : 'openai';
    await expect(call(ownModel(other, server.baseUrl))).rejects.toMatchObject({
      reason: expect.stringMatching(/(Messages|Chat Completions) request.*No route for.*format/),
    });
    await expect(call(ownModel(format, 'localhost:11434'))).rejects.toMatchObject({
      reason: expect.stringContaining('must begin with http'),
    });
  });
});

test.for<[ModelApiFormat, ModelServerOptions]>([
  ['openai', { omitsCallIndex: true }],
  ['openai', { omitsCallId: true }],
  ['openai', { omitsCallIndex: true, omitsCallId: true }],
  ['openai', { repeatsCallId: true }],
  ['openai', { omitsFinishReason: true, omitsUsage: true }],
  ['openai', { reasoningField: 'reasoning', wantsReasoningBack: true }],
  ['anthropic', { repeatsCallId: true }],
])('tool calls work on a %s server with %o', async ([format, quirks]) => {
  const step = { thinking: 'Hm.', calls: [read('a.txt'), read('b.txt')] };
  const { server, session, rejections } = await connect(
    format,
    [step, step, { text: 'Fruit.' }],
    quirks,
  );
  expect((await session.turn('Read')).result).toBe('Fruit.');
  const calls = answerBlocks(session).filter((block) => block.type === 'tool_use');
  expect(calls).toMatchObject([...step.calls, ...step.calls]);
  expect(new Set(calls.map(({ id }) => id)).size).toBe(4);
  expect(server.received[1]?.text).toMatch(/apples.*bananas/);
  expect(rejections()).toEqual([]);
});

test.for<[ModelApiFormat, ModelServerOptions]>([
  ['openai', { rejectedFields: ['max_tokens'] }],
  ['openai', { rejectedFields: ['stream_options'] }],
  ['openai', { rejectedFields: ['reasoning_effort'] }],
  ['openai', { rejectedFields: ['reasoning_content'] }],
  ['openai', { wantsReasoningBack: true }],
  ['openai_responses', { rejectedFields: ['reasoning'] }],
  ['anthropic', { wantsBearer: true }],
])('a %s server with %o has to reject only one request', async ([format, quirks]) => {
  const calls = [read('a.txt')];
  const script = [{ thinking: 'Hm.', calls }, { calls }, { calls }, { text: 'Done.' }];
  const { session, rejections } = await connect(format, script, quirks);
  expect((await session.turn('Read')).result).toBe('Done.');
  expect(rejections()).toHaveLength(1);
});

test('a lower output limit is taken from the rejection', async () => {
  const error =
    'max_tokens is too large: 4000. This model supports at most 2048 completion tokens.';
  const { server, session } = await connect('openai', [{ status: 400, error }, { text: 'Hi.' }]);
  expect((await session.turn('Hello')).result).toBe('Hi.');
  expect(server.received[1]?.body).toMatchObject({ max_tokens: 2048 });
});

test.for(['openai', 'openai_responses'] as const)(
  'long tool names stay distinct within 64 characters in %s',
  async (format) => {
    const mcp = new McpServer({ name: 'long', version: '1' });
    for (const end of ['first', 'second']) {
      const content = [{ type: 'text' as const, text: `Ran the ${end}` }];
      mcp.registerTool(`${'x'.repeat(70)}_${end}`, {}, async () => ({ content }));
    }
    const callSecond = ({ text }: { text: string }): Answer => ({
      calls: [{ name: text.match(/mcp__long__\w+/g)?.[1] ?? '', input: {} }],
    });
    const mcpServers = { long: { type: 'in-process', server: mcp } } as const;
    const script = [callSecond, { text: 'Done.' }];
    const { server, session } = await connect(format, script, {}, { mcpServers });
    expect((await session.turn('Go')).result).toBe('Done.');
    expect(server.received[1]?.text).toContain('Ran the second');
  },
);

test('a conversation moves between formats, through the gateway too', async () => {
  const order = ['openai', 'anthropic', 'openai_responses', 'openai', 'anthropic'] as const;
  const server = await startModelServer(
    order.flatMap(() => [{ thinking: 'Hm.', calls: [read('a.txt')] }, { text: 'Done.' }]),
  );
  let model: ModelSettings;
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    model: () => model ?? ownModel('openai', server.baseUrl),
    auth: () => ({ 'x-session-id': 'gateway' }),
  });
  for (const format of order) {
    model = { ...ownModel(format, ''), ownKey: undefined, format };
    expect((await session.turn('Read')).result).toBe('Done.');
    const headers = { 'x-session-id': 'gateway' };
    expect(server.received.at(-1)).toMatchObject({ format, headers });
  }
  expect(server.received).toHaveLength(order.length * 2);
});

test('a key is sent only if there is one, and never follows a redirect', async () => {
  const target = await startModelServer([{ text: 'Hi.' }]);
  const location = `${target.baseUrl}/v1/messages`;
  const moved = await startModelServer([{ status: 307, headers: { location } }]);
  await expect(
    callModel({ model: ownModel('anthropic', moved.baseUrl), prompt: 'Hi' }),
  ).rejects.toMatchObject({ reason: expect.stringContaining('redirects') });
  await callModel({ model: ownModel('openai', target.baseUrl, ''), prompt: 'Hi' });
  expect(target.received.map(({ headers }) => headers.authorization)).toEqual([undefined]);
});

test('names an own server that cannot be reached, in the language of the interface', async () => {
  const model = ownModel('openai', 'http://127.0.0.1:2/v1');
  const inChinese = { ...model, ownKey: { ...model.ownKey!, language: 'zh' } };
  const session = await openSession(temporaryDirectory(), 'http://127.0.0.1:1', {
    model: () => inChinese,
  });
  const { errors } = await session.turn('Hello');
  expect(errors?.[0]).toContain('无法连接到 127.0.0.1:2');
  expect(errors?.[0]).not.toContain('ECONNREFUSED');
});
