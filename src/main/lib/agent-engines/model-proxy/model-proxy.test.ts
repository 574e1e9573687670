import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { createRuntimeModelConnectionService } from '../runtime-host/connection-service.ts';
import type {
  ModelConnection,
  ModelConnectionRequest,
} from '../model-connections/model-connection.ts';
import { createTestEngines, type TestEngines } from '../test/engines.ts';
import { addOwnModel, ownApiKey } from '../test/own-model.ts';
import { InProcessLocalModelProxy } from './model-proxy.ts';
import { parseGeminiModelRequest } from './request-policy.ts';
import { buildUpstreamHeaders } from '../model-gateway/upstream-headers.ts';

const question = { model: 'served', max_tokens: 50, messages: [{ role: 'user', content: 'Hi' }] };

function connect(engines: TestEngines, request: Partial<ModelConnectionRequest> = {}) {
  const base = {
    runtimeScopeId: 'sub-chat',
    sessionId: 'session',
    modelProtocol: 'anthropic-messages',
  } as const;
  return engines.asUser(() =>
    createRuntimeModelConnectionService(engines).open({ ...base, ...request }),
  );
}

function post(
  { baseUrl, apiKey }: Pick<ModelConnection, 'baseUrl' | 'apiKey'>,
  endpoint = 'messages',
  { headers = {}, body = {} }: { headers?: Record<string, string>; body?: object } = {},
): Promise<Response> {
  return fetch(`${baseUrl}/${endpoint}`, {
    method: 'POST',
    headers: { 'x-api-key': apiKey, ...headers },
    body: JSON.stringify({ ...question, ...body }),
  });
}

/** Starts a proxy in front of a server that `handle` implements. */
async function proxyTo(handle: RequestListener): Promise<InProcessLocalModelProxy> {
  const server = createServer(handle);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const proxy = new InProcessLocalModelProxy({
    openUpstream: () => ({
      isGateway: true,
      resolve: async (endpoint) => ({
        url: `${origin}/${endpoint}`,
        token: 'real-credential',
        headers: {},
      }),
    }),
    fetch,
    turns: { getSnapshot: () => undefined },
    log: silentLogger,
  });
  onTestFinished(async () => {
    await proxy.close();
    server.close().closeAllConnections();
  });
  return proxy;
}

test('reaches the gateway with the local key, renews a refused credential, and keeps the last failure', async () => {
  const engines = await createTestEngines();
  const connection = await connect(engines);
  engines.account.backend.models.arrange([{ error: { status: 401 } }, { text: 'Hello' }]);
  expect(await (await post(connection)).json()).toMatchObject({ content: [{ text: 'Hello' }] });
  expect(connection.takeLastFailure()).toBeUndefined();

  engines.account.backend.models.arrange([{ error: { status: 402, message: 'No credit' } }]);
  expect((await post(connection)).status).toBe(402);
  expect(connection.takeLastFailure()).toEqual({
    status: 402,
    body: expect.stringContaining('No credit'),
  });
});

test('refuses foreign origins, unknown keys, released routes and a signed-out user', async () => {
  const engines = await createTestEngines();
  const [connection, released] = [await connect(engines), await connect(engines)];
  const statusFrom = async (origin: string) =>
    (await post(connection, 'messages', { headers: { origin } })).status;
  expect(await statusFrom('http://localhost:5173')).toBe(200);
  expect(await statusFrom('https://example.com')).toBe(403);
  expect(await statusFrom('null')).toBe(403);
  expect((await post({ ...connection, apiKey: 'guess' })).status).toBe(401);
  released.release();
  expect([released.isCurrent(), (await post(released)).status]).toEqual([false, 401]);
  await engines.account.manager.logout();
  expect((await post(connection)).status).toBe(401);
});

test("uses the user's own key without ever showing it, and only for the model", async () => {
  const engines = await createTestEngines();
  const headers = { 'x-echo': ownApiKey, 'retry-after': '86400' };
  const echo = { status: 429, error: `Bad key ${ownApiKey}`, headers };
  const { server, modelKey } = await addOwnModel(engines, 'anthropic', [{ text: 'Mine' }, echo], {
    wantsBearer: true,
  });
  const connection = await connect(engines, { ownKeyModelKey: modelKey });
  const streamed = { body: { stream: true } };
  expect(await (await post(connection, 'messages', streamed)).text()).toContain('Mine');
  expect(JSON.stringify(server.received.at(-1)?.headers)).not.toContain(connection.apiKey);

  const failed = await post(connection, 'messages', streamed);
  const seen = JSON.stringify([
    connection,
    [...failed.headers],
    await failed.text(),
    connection.takeLastFailure(),
  ]);
  expect(seen).toContain('Bad key [API key]');
  expect(seen).not.toContain(ownApiKey);
  expect(failed.headers.has('retry-after')).toBe(false);
  expect((await post(connection, 'files')).status).toBe(404);
});

test('streams each chunk at once, and breaks both connections when the route closes', async () => {
  const upstreamClosed = vi.fn<() => void>();
  const proxy = await proxyTo((_request, reply) =>
    reply.once('close', upstreamClosed).write('first'),
  );
  const route = await proxy.openRoute({ runtimeScopeId: 'a' });
  const reader = (await post(route)).body!.getReader();
  expect(Buffer.from((await reader.read()).value!).toString()).toBe('first');
  proxy.closeRoute(route.routeId);
  await expect(reader.read()).rejects.toThrow('terminated');
  await vi.waitFor(() => expect(upstreamClosed).toHaveBeenCalled());
});

test('ends an answer that breaks off after its first words with a final error', async () => {
  const engines = await createTestEngines();
  const connection = await connect(engines);
  const ask = () => post(connection, 'messages', { body: { stream: true } });
  engines.account.backend.models.arrange([
    { text: 'Half', end: 'cut' },
    { text: 'Half', end: 'error' },
    { thinking: 'Hm', text: '', end: 'cut' },
    { text: 'Whole' },
  ]);
  for (const reason of ['', 'Overloaded']) {
    const text = await (await ask()).text();
    expect(text).toContain('"text":"Half"');
    expect(text).toMatch(
      /\nevent: error\ndata: {"type":"error","error":{"type":"api_error".*}}\n\n$/,
    );
    const failure = { status: 500, body: expect.stringContaining(reason) };
    expect(connection.takeLastFailure()).toEqual(failure);
  }
  // The engine asks again, and nobody has read anything yet.
  await expect((await ask()).text()).rejects.toThrow('terminated');
  expect(await (await ask()).text()).toMatch(/Whole.*message_stop"}\n\n$/s);
});

test('forwards a compressed body decoded, and limits the calls of an auxiliary execution', async () => {
  const proxy = await proxyTo((request, reply) => {
    reply
      .writeHead(200, { 'content-encoding': 'gzip' })
      .end(gzipSync(String(request.headers['x-turn-id'])));
  });
  const ids = { runtimeScopeId: 'a', sessionId: 's' };
  const route = await proxy.openRoute(ids);
  const handle = proxy.registerAuxiliary({
    ...ids,
    turnId: 't',
    requestSetId: 'r',
    executionId: 'e',
    maxModelCalls: 1,
  });
  expect(await (await post(route, 'messages', handle)).text()).toBe('t');
  expect((await post(route, 'messages', handle)).status).toBe(403);
});

test('reports context pressure from the usage that the server stated', async () => {
  const proxy = await proxyTo((_request, reply) =>
    reply.end('data: {"usage":{"prompt_tokens":950}}\n\n'),
  );
  const onPressure = vi.fn<() => void>();
  const contextPolicy = {
    modelId: 'm',
    limits: { maxInputTokens: 1000 },
    onPressure,
    getRequestContext: () => 'main',
  };
  const route = await proxy.openRoute({ runtimeScopeId: 'a', contextPolicy });
  await (await post(route, 'chat/completions')).text();
  expect(onPressure).not.toHaveBeenCalled();
  await (await post(route, 'chat/completions')).text();
  expect(onPressure).toHaveBeenCalledWith({
    contextKey: 'main',
    estimatedInputTokens: 950,
    maxInputTokens: 1000,
  });
});

test('fails an open that a close overtakes, and starts again afterwards', async () => {
  const proxy = await proxyTo((_request, reply) => reply.end());
  await expect(proxy.openRoute({ runtimeScopeId: '  ' })).rejects.toThrow('must not be empty');
  const overtaken = proxy.openRoute({ runtimeScopeId: 'a' }).catch((error: Error) => error.message);
  await proxy.close();
  expect(await overtaken).toBe('Model proxy closed before route registration');
  expect((await post(await proxy.openRoute({ runtimeScopeId: 'a' }))).status).toBe(200);
});

test('rewrites the headers for the upstream', () => {
  const rawHeaders = [
    'A',
    'K K',
    'a',
    '2',
    'Connection',
    'x',
    'X-MM-Trace',
    '1',
    'x-session-id',
    'own',
    'B',
    'old',
  ];
  const headers = buildUpstreamHeaders(
    { rawHeaders },
    { headers: { b: 'new' } },
    { token: '$&' },
    'K',
    'session',
  );
  expect(Object.fromEntries(headers)).toEqual({
    a: ['$& $&', '2'],
    b: 'new',
    'x-session-id': 'session',
  });
});

test('accepts only safe Gemini model names', () => {
  const parse = (model: string) =>
    parseGeminiModelRequest(`/v1/models/${model}:streamGenerateContent`);
  expect(parse('m'.repeat(512))).toEqual({ model: 'm'.repeat(512), stream: true });
  for (const model of ['', '%E0%A4%A', 'a%20b', 'a%3Fb', 'm'.repeat(513)]) {
    expect(() => parse(model)).toThrow('Invalid Gemini model identifier');
  }
});
