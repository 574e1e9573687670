import { App } from '@modelcontextprotocol/ext-apps';
import { AppBridge } from '@modelcontextprotocol/ext-apps/app-bridge';
import { afterEach, expect, test, vi } from 'vitest';
import * as z from 'zod';
import { RpcError } from '#shared/embedded-apps/errors.ts';
import { parseRequestLimits, type RequestLimits } from '#shared/embedded-apps/options.ts';
import { eventually } from '#test/eventually.ts';
import type { AppTransport } from '../transports/app-transport.ts';
import { MessagePortTransport } from '../transports/message-port-transport.ts';
import { AppJsonRpcConnection } from './app-json-rpc-connection.ts';
import type { IncomingHandler } from './incoming-requests.ts';
import type { ConnectionHooks, MethodCodec, NotificationSettings } from './types.ts';

const MiB = 2 ** 20;
const cleanUp: (() => Promise<void>)[] = [];
afterEach(async () => {
  for (const close of cleanUp.splice(0)) await close();
});

const anyObject: MethodCodec = {
  params: async (value) => ({ valid: true, value }),
  result: async (value) => ({ valid: typeof value === 'object', value }),
};

interface Options {
  limits?: Partial<RequestLimits>;
  hooks?: Partial<ConnectionHooks>;
}

/** Connects the library's bridge over a transport. Every connection must give back all its memory at the end. */
async function connectHost(transport: AppTransport, { limits, hooks }: Options = {}) {
  const reported: Error[] = [];
  const fatal: Error[] = [];
  const connection = new AppJsonRpcConnection(transport, parseRequestLimits(limits), {
    isOpen: () => true,
    onError: (error) => reported.push(error),
    onFatal: (error) => fatal.push(error),
    ...hooks,
  });
  const bridge = new AppBridge(null, { name: 'host', version: '1' }, { message: {} });
  await bridge.connect(connection);
  cleanUp.push(async () => {
    await connection.close();
    await eventually(() => connection.retainedBytes).toBe(0);
  });
  /** Serves a method in the way that the connection's owner does. */
  const serve = (method: string, handler: IncomingHandler, codec?: MethodCodec): void => {
    const schemas = { params: z.looseObject({}), result: z.looseObject({}) };
    bridge.setRequestHandler(method, schemas, async (params, context) => {
      const { id, signal: engineSignal } = context.mcpReq;
      const signal = connection.signalForIncoming(id, engineSignal);
      const result = await connection.executeIncoming(
        id,
        method,
        params,
        { signal },
        handler,
        codec,
      );
      return result as Record<string, unknown>;
    });
  };
  return { connection, bridge, serve, reported, fatal };
}

/** Connects the bridge to a port on which the test plays the application, as badly as it likes. */
async function connectToPort(options?: Options) {
  const { port1, port2 } = new MessageChannel();
  const received: Record<string, unknown>[] = [];
  port2.addEventListener('message', ({ data }) => received.push(data as Record<string, unknown>));
  port2.start();
  cleanUp.push(async () => port2.close());
  const host = await connectHost(new MessagePortTransport(port1), options);
  const send = (message: object): void => port2.postMessage({ jsonrpc: '2.0', ...message });
  const answerTo = async (id: unknown): Promise<Record<string, unknown>> => {
    await eventually(() => received.some((message) => message.id === id)).toBe(true);
    return received.find((message) => message.id === id)!;
  };
  // Otherwise the library warns about each request.
  send(initialize('handshake'));
  await answerTo('handshake');
  send({ method: 'ui/notifications/initialized' });
  received.length = 0;
  return { ...host, received, send, answerTo };
}

function initialize(id: string): object {
  const appInfo = { name: 'app', version: '1' };
  const params = { protocolVersion: '2026-01-26', appInfo, appCapabilities: {} };
  return { id, method: 'ui/initialize', params };
}

test('carries requests of the published application library in both directions', async () => {
  const { port1, port2 } = new MessageChannel();
  const host = await connectHost(new MessagePortTransport(port1));
  const texts: unknown[] = [];
  host.serve('ui/message', (params) => {
    texts.push(params);
    if (texts.length === 2) throw new RpcError(-32050, 'Not now', { code: 'BUSY' });
    return {};
  });
  const app = new App({ name: 'app', version: '1' }, { tools: {} }, { autoResize: false });
  app.onlisttools = async () => ({ tools: [{ name: 'add', inputSchema: { type: 'object' } }] });
  await app.connect(new MessagePortTransport(port2));

  const message = { role: 'user' as const, content: [{ type: 'text' as const, text: 'Hello' }] };
  expect(await app.sendMessage(message)).toEqual({});
  expect(texts).toEqual([message]);
  await expect(app.sendMessage(message)).rejects.toMatchObject({
    code: -32050,
    message: 'Not now',
    data: { code: 'BUSY' },
  });
  expect(await host.connection.request(host.bridge, 'tools/list')).toMatchObject({
    tools: [{ name: 'add' }],
  });
  await app.close();
  expect(host.fatal).toEqual([]);
});

test('answers an oversized request with an error and keeps the connection', async () => {
  const { serve, send, answerTo, connection, fatal } = await connectToPort();
  serve('example/v1/echo', (params) => params, anyObject);
  send({ id: 'big', method: 'example/v1/echo', params: { text: 'x'.repeat(9 * MiB) } });
  expect(await answerTo('big')).toEqual({
    jsonrpc: '2.0',
    id: 'big',
    error: { code: -32000, message: 'SDK communication resources exhausted' },
  });
  send({ id: 'small', method: 'example/v1/echo', params: { text: 'x' } });
  expect(await answerTo('small')).toMatchObject({ result: { text: 'x' } });
  expect(connection.open()).toBe(true);
  expect(fatal).toEqual([]);
});

test('refuses one request too many, but not the handshake', async () => {
  const { serve, send, answerTo } = await connectToPort({ limits: { maxIncomingRequests: 2 } });
  const waiting: (() => void)[] = [];
  const wait = (): Promise<object> => new Promise((resolve) => waiting.push(() => resolve({})));
  serve('example/v1/wait', wait, anyObject);
  for (const id of [1, 2, 3]) send({ id, method: 'example/v1/wait', params: {} });
  expect(await answerTo(3)).toMatchObject({ error: { code: -32000 } });
  send(initialize('again'));
  expect(await answerTo('again')).toMatchObject({ result: { hostInfo: { name: 'host' } } });
  for (const finish of waiting) finish();
  expect(await answerTo(1)).toMatchObject({ result: {} });
  // The id is free again once its answer has gone out.
  send({ id: 1, method: 'example/v1/wait', params: {} });
  await eventually(() => waiting.length).toBe(3);
});

test.each<[string, object[], string]>([
  [
    'a response without an id',
    [{ id: null, error: { code: 1, message: '' } }],
    'Invalid request ID',
  ],
  [
    'an id that is in use',
    [
      { id: 1, method: 'example/v1/wait' },
      { id: 1, method: 'example/v1/wait' },
    ],
    'Duplicate active request ID',
  ],
  [
    'an oversized notification',
    [{ method: 'example/event', params: { text: 'x'.repeat(9 * MiB) } }],
    'Message exceeds the configured byte limit',
  ],
])('%s closes the connection', async (_name, messages, reason) => {
  const { serve, send, connection, bridge, fatal } = await connectToPort();
  serve('example/v1/wait', () => new Promise(() => undefined), anyObject);
  const pending = connection.request(bridge, 'tools/list');
  for (const message of messages) send(message);
  await expect(pending).rejects.toThrow(reason);
  expect(fatal.map((error) => error.message)).toEqual([reason]);
  expect(connection.open()).toBe(false);
});

test('hides the failures of handlers and refuses invalid or oversized results', async () => {
  const { serve, send, answerTo, fatal } = await connectToPort();
  serve('ui/message', () => {
    throw new Error('secret path');
  });
  serve('ui/open-link', () => ({ isError: 'perhaps' }));
  serve('tools/list', () => ({ tools: [], nextCursor: 'x'.repeat(9 * MiB) }));
  const content = [{ type: 'text', text: 'Hi' }];
  const requests: [string, object, object][] = [
    ['ui/message', { role: 'user', content }, { code: -32603, message: 'Internal error' }],
    ['ui/message', { role: 'robot' }, { code: -32602, message: 'Invalid request parameters' }],
    ['ui/open-link', { url: 'https://a.example' }, { code: -32603, message: 'Internal error' }],
    ['tools/list', {}, { code: -32000, message: 'Tool directory exceeds the byte limit' }],
  ];
  for (const [index, [method, params, error]] of requests.entries()) {
    send({ id: `r${index}`, method, params });
    expect(await answerTo(`r${index}`)).toEqual({ jsonrpc: '2.0', id: `r${index}`, error });
  }
  expect(fatal).toEqual([]);
});

test('a request that is cancelled before it starts never runs', async () => {
  const { serve, send, answerTo } = await connectToPort();
  const started: unknown[] = [];
  serve(
    'example/v1/work',
    async (params, { signal }) => {
      started.push(params);
      if (!(params as { wait?: true }).wait) return {};
      await new Promise((resolve) => signal.addEventListener('abort', resolve));
      started.push((signal.reason as Error).message);
      return {};
    },
    anyObject,
  );
  const cancel = (requestId: number): void =>
    send({ method: 'notifications/cancelled', params: { requestId } });
  send({ id: 1, method: 'example/v1/work', params: { wait: true } });
  await eventually(() => started.length).toBe(1);
  cancel(1);
  await eventually(() => started).toEqual([{ wait: true }, 'Remote request cancelled']);
  send({ id: 2, method: 'example/v1/work', params: {} });
  expect(await answerTo(2)).toMatchObject({ result: {} });
});

test('passes on the exact error of the other end and checks the result as it was received', async () => {
  const { connection, bridge, send, received } = await connectToPort();
  const ask = async (answer: object): Promise<unknown> => {
    const before = received.length;
    const result = connection.request(bridge, 'tools/list');
    result.catch(() => undefined);
    await eventually(() => received.length).toBe(before + 1);
    send({ id: received.at(-1)!.id, ...answer });
    return result;
  };
  // The library would turn this error into one of its own, with another message.
  const error = { code: -32602, message: 'Gone', data: { uri: 'file:///x' } };
  await expect(ask({ error })).rejects.toMatchObject({ name: 'RpcError', ...error });
  for (const result of [[], null, 'text', { tools: 'none' }]) {
    await expect(ask({ result })).rejects.toMatchObject({
      name: 'ResponseValidationError',
      message: 'Invalid method result',
    });
  }
  send({ id: 'unknown', result: {} });
  expect(await ask({ result: { tools: [], _meta: 'broken' } }).catch(String)).toContain('Invalid');
  expect(await ask({ result: { tools: [] } })).toEqual({ tools: [] });
});

test('a request ends at its deadline, with its signal or with the connection', async () => {
  const { connection, bridge, received } = await connectToPort({
    limits: { maxOutgoingRequests: 2 },
  });
  const controller = new AbortController();
  const late = connection.request(bridge, 'tools/list', {}, { timeout: 5 });
  const aborted = connection.request(bridge, 'tools/list', {}, { signal: controller.signal });
  const surplus = connection.request(bridge, 'tools/list');
  await expect(surplus).rejects.toMatchObject({ name: 'ResourceLimitError' });
  controller.abort();
  await expect(aborted).rejects.toMatchObject({ name: 'AbortError', message: 'Request cancelled' });
  await expect(late).rejects.toMatchObject({ name: 'TimeoutError', message: 'Request timed out' });
  const cancelled = () => received.filter(({ method }) => method === 'notifications/cancelled');
  await eventually(() => cancelled().length).toBe(2);
  const last = connection.request(bridge, 'tools/list');
  const closing = connection.close();
  expect(connection.close()).toBe(closing);
  await expect(last).rejects.toMatchObject({ message: 'Connection is closed' });
  await expect(connection.request(bridge, 'ping')).rejects.toThrow('Connection is closed');
});

/** A transport that accepts messages only when the test says so. */
function createSlowTransport() {
  const sent: { message: Record<string, unknown>; accept: () => void }[] = [];
  const transport: AppTransport = {
    start: async () => undefined,
    close: async () => undefined,
    send: (message) =>
      new Promise((accept) => {
        sent.push({ message: message as Record<string, unknown>, accept });
      }),
  };
  return { transport, sent };
}

test('keeps the last send slots for answers and cancellations', async () => {
  const { transport, sent } = createSlowTransport();
  const { connection, bridge, fatal } = await connectHost(transport, {
    limits: { maxPendingSends: 32 },
  });
  const notify = (method: string) =>
    connection.notify(bridge, method).catch((error: Error) => error);
  for (let count = 0; count < 16; count += 1) void notify('example/event');
  expect(await notify('example/event')).toMatchObject({ name: 'ResourceLimitError' });
  transport.onmessage?.({ jsonrpc: '2.0', id: 1, method: 'example/unknown' });
  await eventually(() => sent.at(-1)?.message).toMatchObject({ id: 1, error: { code: -32601 } });
  expect(sent).toHaveLength(17);
  expect(fatal).toEqual([]);
});

test('sends the annotation changes of one source one after another', async () => {
  const { transport, sent } = createSlowTransport();
  const { connection, bridge } = await connectHost(transport);
  const change = (sequence: number, generation: number): void => {
    const params = { sequence, sourceBinding: { sourceId: 's', generation } };
    const settings = { codec: anyObject };
    connection
      .request(bridge, 'nuvikwork/annotations/v1/changeV2', params, {}, settings)
      .catch(() => undefined);
  };
  change(1, 1);
  change(2, 1);
  change(3, 2);
  const sequences = () =>
    sent.map(({ message }) => (message.params as { sequence: number }).sequence);
  await eventually(() => sent.length).toBe(2);
  expect(sequences()).toEqual([1, 3]);
  sent[0]!.accept();
  await eventually(sequences).toEqual([1, 3, 2]);
});

test('a transport that never accepts a message fails the connection, unless the sender allows it', async () => {
  vi.useFakeTimers();
  const { transport } = createSlowTransport();
  const { connection, bridge, fatal, reported } = await connectHost(transport);
  const notify = async (settings: NotificationSettings): Promise<unknown> => {
    const failure = connection
      .notify(bridge, 'example/event', {}, settings)
      .catch((error: Error) => error.message);
    await vi.advanceTimersByTimeAsync(60_000);
    return failure;
  };
  const timedOut = 'Transport send acceptance timed out';
  expect(await notify({ closeOnTimeout: false })).toBe(timedOut);
  expect(reported).toHaveLength(1);
  expect(connection.open()).toBe(true);
  expect(await notify({})).toBe(timedOut);
  expect(fatal).toHaveLength(1);
  expect(connection.open()).toBe(false);
  vi.useRealTimers();
});

test('a prepared notification keeps its copy and its slot until it is sent or released', async () => {
  const { connection, bridge, received } = await connectToPort();
  const params = { text: 'before' };
  const prepared = connection.prepareNotification(bridge, 'example/event', params);
  params.text = 'after';
  expect(connection.retainedBytes).toBeGreaterThan(0);
  await prepared.send();
  await eventually(() => received).toMatchObject([{ params: { text: 'before' } }]);
  expect(connection.retainedBytes).toBe(0);
  await expect(prepared.send()).rejects.toThrow('Send record is no longer available');
  const unused = connection.prepareNotification(bridge, 'example/event');
  unused.release();
  expect(connection.retainedBytes).toBe(0);
});

test('early requests are refused and filtered notifications dropped as the owner decides', async () => {
  const seen: string[] = [];
  const { send, answerTo, serve } = await connectToPort({
    hooks: {
      rejectBeforeReady: ({ method }) => method === 'example/v1/early',
      filterNotification: ({ method }) => method !== 'example/unwanted',
      beforeReceive: (message) => {
        if ('id' in message && 'method' in message)
          seen.push(`${message.method} ${JSON.stringify(message.params)}`);
        return true;
      },
      capture: ({ method }) => {
        seen.push(`captured ${method}`);
        return () => seen.push(`released ${method}`);
      },
    },
  });
  seen.length = 0;
  serve('example/v1/early', () => ({}), anyObject);
  serve('example/v1/late', () => ({}), anyObject);
  send({ method: 'example/unwanted', params: {} });
  send({ id: 1, method: 'example/v1/early', params: { secret: 1 } });
  await answerTo(1);
  send({ id: 2, method: 'example/v1/late', params: {} });
  await answerTo(2);
  await eventually(() => seen.length).toBe(4);
  expect(seen).toEqual([
    'example/v1/early {}',
    'example/v1/late {}',
    'captured example/v1/late',
    'released example/v1/late',
  ]);
});
