import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import type { IncomingHttpHeaders } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { applicationProxyHeader } from '#shared/address-map.ts';
import type { MessagesRequest } from '#shared/model-api/messages.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { closedPort, startProxy, startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { startTestBackend } from '../test-backend.ts';

interface HttpError {
  status: number;
  message: string;
}

const question = {
  model: 'another',
  max_tokens: 32_000,
  thinking: { type: 'enabled', budget_tokens: 12_000 },
  messages: [{ role: 'user', content: 'Hello' }],
};

/** Starts the back end and a model server that rejects every request for which `judge` returns an error. */
async function connectServer(
  judge: (body: MessagesRequest, headers: IncomingHttpHeaders) => HttpError | undefined,
) {
  const received: { headers: IncomingHttpHeaders; body: MessagesRequest }[] = [];
  const port = await startServer((incoming, outgoing) => {
    void text(incoming).then((sent) => {
      const body = JSON.parse(sent) as MessagesRequest;
      received.push({ headers: incoming.headers, body });
      const refusal = judge(body, incoming.headers);
      const error = { type: 'error', error: { type: 'some_error', message: refusal?.message } };
      outgoing
        .writeHead(refusal?.status ?? 200, { 'content-type': 'text/plain' })
        .end(refusal ? JSON.stringify(error) : 'event: made-up\n\n\u{1F600}');
    });
  });
  const folder = temporaryDirectory();
  const backend = await startTestBackend({ folder });
  onTestFinished(() => backend.close());
  const connect = (
    url = `http://127.0.0.1:${port}/v1/`,
    key = 'real-key',
    model = 'big-model',
    more = '',
  ) =>
    writeFileSync(
      path.join(folder, '.env'),
      `NUVIKWORK_MODEL_URL=${url}\nNUVIKWORK_MODEL_KEY=${key}\nNUVIKWORK_MODEL_NAME=${model}\n${more}`,
    );
  const send = async (headers: Record<string, string> = {}) => {
    const answer = await backend.fetch(`${serviceOrigins.models}/v1/messages`, {
      method: 'POST',
      headers: { ...headers, 'x-api-key': backend.signIn().modelKey },
      body: JSON.stringify(question),
    });
    return `${answer.status} ${await answer.text()}`;
  };
  const listModels = async (): Promise<unknown> => {
    const headers = { authorization: `Bearer ${backend.signIn().accessToken}` };
    const answer = await backend.fetch(`${serviceOrigins.models}/models/v2/chat-modes`, {
      headers,
    });
    return answer.json();
  };
  return { received, port, connect, send, listModels };
}

test('a server named in the environment file answers from the next message on', async () => {
  vi.stubEnv('HTTP_PROXY', 'http://127.0.0.1:9');
  const { received, connect, send } = await connectServer(() => undefined);
  expect(await send()).toContain('practice model');
  connect();
  expect(await send()).toBe('200 event: made-up\n\n\u{1F600}');
  expect(received).toMatchObject([
    { headers: { 'x-api-key': 'real-key' }, body: { ...question, model: 'big-model' } },
  ]);
});

test('the server is reached through the proxy of the application, or not at all', async () => {
  const { received, port, connect, send } = await connectServer(() => undefined);
  // This address reaches the local machine but is not exempt from the proxy.
  connect(`http://0.0.0.0:${port}`);
  const by = (url: string) => send({ [applicationProxyHeader]: url });
  const proxy = await startProxy();
  expect(await by(proxy.url)).toMatch(/^200/);
  expect(proxy.seen).toEqual([`CONNECT 0.0.0.0:${port}`]);
  expect(await by(`http://127.0.0.1:${await closedPort()}`)).toMatch(/^428.*proxy/);
  const refusing = createServer((socket) =>
    socket.once('data', () => socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')),
  ).listen(0, '127.0.0.1');
  onTestFinished(() => void refusing.close());
  await once(refusing, 'listening');
  const { port: refusingPort } = refusing.address() as AddressInfo;
  expect(await by(`http://127.0.0.1:${refusingPort}`)).toMatch(/^428.*proxy: 502/);
  expect(received).toHaveLength(1);
  vi.stubEnv('HTTP_PROXY', 'http://127.0.0.1:9');
  expect(await by('')).toMatch(/^200/);
});

test.for<[string, Partial<MessagesRequest>]>([
  [
    'max_tokens: 32000 > 8192, which is the maximum for big-model-20241022',
    { max_tokens: 8192, thinking: { type: 'enabled', budget_tokens: 4096 } },
  ],
  [
    'thinking.type.enabled is not supported, use adaptive',
    { max_tokens: 32_000, thinking: { type: 'adaptive' } },
  ],
  ['this model does not support thinking', { max_tokens: 32_000 }],
])('after "%s" this request and the next ones are made to fit', async ([message, fitting]) => {
  const { received, connect, send } = await connectServer(({ max_tokens: length, thinking }) => {
    const isFitting = length === 8192 || thinking?.type !== 'enabled';
    return isFitting ? undefined : { status: 400, message };
  });
  connect();
  await send();
  expect(await send()).toMatch(/^200/);
  const asked = received.map(({ body: { max_tokens, thinking } }) => ({ max_tokens, thinking }));
  expect(asked).toEqual([
    { max_tokens: question.max_tokens, thinking: question.thinking },
    fitting,
    fitting,
  ]);
});

test('the input count in an overflow message is not taken for the output limit', async () => {
  const message = `'max_tokens' is too large: 32000. This model's maximum context length is 32768 tokens and your request has 5120 input tokens.`;
  const { received, connect, send } = await connectServer(() =>
    received.length === 1 ? { status: 400, message } : undefined,
  );
  connect();
  expect(await send()).toMatch(/^400.*maximum context length is 32768/);
  await send();
  expect(received.map(({ body }) => body.max_tokens)).toEqual([32_000, 32_000]);
});

test('the catalogue has the context window and vision that the user states', async () => {
  const { connect, send, listModels } = await connectServer(() => undefined);
  const state = (lines: string) => connect(undefined, undefined, undefined, lines);
  state('NUVIKWORK_MODEL_CONTEXT_WINDOW=32k\nNUVIKWORK_MODEL_VISION=false\n');
  const limits = { contextWindow: 32_000, maxInputTokens: 24_000, maxOutputTokens: 8000 };
  expect(await listModels()).toMatchObject({
    scenes: { nkwork: [{ isVl: false, execution: { routes: { 'dovri-cli': { limits } } } }] },
  });
  state('NUVIKWORK_MODEL_CONTEXT_WINDOW=large\n');
  expect(await send()).toMatch(/^428.*CONTEXT_WINDOW/);
});

test('the key is sent in the header that the server accepts', async () => {
  let isClosed = true;
  const { received, connect, send } = await connectServer((_body, { authorization }) =>
    authorization === 'Bearer real-key' && !isClosed
      ? undefined
      : { status: 401, message: authorization ? 'No tokens' : 'Who?' },
  );
  connect();
  expect(await send()).toMatch(/^428.*Who\?/);
  isClosed = false;
  received.length = 0;
  await send();
  expect(await send()).toMatch(/^200/);
  expect(received).toHaveLength(3);
});

test('a misconfigured server gives an error that names the setting to fix', async () => {
  const { connect, send } = await connectServer(({ model }, headers) => {
    if (JSON.stringify(headers).includes('wrong')) return { status: 401, message: 'invalid key' };
    if (model === 'unknown') return { status: 404, message: 'model: unknown' };
    return { status: 400, message: 'messages: too strange' };
  });
  const attempt = async (...settings: Parameters<typeof connect>) => {
    connect(...settings);
    return send();
  };
  expect(await attempt(undefined, 'wrong')).toMatch(/^428.*invalid key.*MODEL_KEY in .*\.env/);
  expect(await attempt(undefined, undefined, 'unknown')).toMatch(
    /^428.*model: unknown.*MODEL_NAME.*Messages API/,
  );
  expect(await attempt(undefined, undefined, '')).toMatch(/^428.*MODEL_NAME/);
  expect(await attempt('api.example.com')).toMatch(/^428.*MODEL_URL/);
  expect(await attempt(`http://127.0.0.1:${await closedPort()}`)).toMatch(/^428.*ECONNREFUSED/);
  expect(await attempt()).toMatch(/^400.*too strange/);
});
