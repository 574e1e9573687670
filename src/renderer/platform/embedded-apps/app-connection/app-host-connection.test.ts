import { App } from '@modelcontextprotocol/ext-apps';
import { afterEach, expect, test, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import type { AppTransport } from '../transports/app-transport.ts';
import { MessagePortTransport } from '../transports/message-port-transport.ts';
import { AppHostConnection } from './app-host-connection.ts';
import type { HostCapabilities } from './capabilities.ts';
import type { ConnectionOptions } from './local-definition.ts';

const info = { name: 'test', version: '1' };
const message = { role: 'user', content: [{ type: 'text', text: 'Hello' }] };
const opened: AppHostConnection[] = [];
afterEach(async () => {
  for (const connection of opened.splice(0)) await connection.close().catch(() => undefined);
});

function createHost(capabilities: HostCapabilities = {}, options?: ConnectionOptions) {
  const host = new AppHostConnection('host', info, capabilities, options);
  opened.push(host);
  const errors: string[] = [];
  host.addErrorListener((error) => errors.push(error.message));
  return { host, errors };
}

function createApp(options?: ConnectionOptions) {
  const app = new AppHostConnection('app', info, {}, options);
  opened.push(app);
  return app;
}

async function connectPair(host: AppHostConnection, app: AppHostConnection): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  await host.connect(new MessagePortTransport(port1));
  await app.connect(new MessagePortTransport(port2));
  await eventually(() => host.getState()).toBe('ready');
}

/** Lets the test play the application. */
async function connectToPort(host: AppHostConnection) {
  const { port1, port2 } = new MessageChannel();
  const received: Record<string, unknown>[] = [];
  port2.addEventListener('message', ({ data }) => received.push(data as Record<string, unknown>));
  port2.start();
  await host.connect(new MessagePortTransport(port1));
  const send = (data: object): void => port2.postMessage({ jsonrpc: '2.0', ...data });
  const answerTo = async (id: unknown) => {
    await eventually(() => received.some((each) => each.id === id)).toBe(true);
    return received.find((each) => each.id === id)!;
  };
  return { received, send, answerTo };
}

const initialize = (id: string) => ({
  id,
  method: 'ui/initialize',
  params: { protocolVersion: '2026-01-26', appInfo: info, appCapabilities: {} },
});
const initialized = { method: 'ui/notifications/initialized' };

test('serves the published application library and keeps it informed', async () => {
  const hostContext = { theme: 'light', locale: 'en' } as const;
  const { host } = createHost({ message: {} }, { hostContext });
  const said: unknown[] = [];
  host.setHandler('ui/message', (params) => {
    said.push(params);
    return {};
  });
  const { port1, port2 } = new MessageChannel();
  await host.connect(new MessagePortTransport(port1));
  const app = new App(info, {}, { autoResize: false });
  await app.connect(new MessagePortTransport(port2));
  expect(app.getHostContext()).toEqual(hostContext);
  await app.sendMessage(message as Parameters<App['sendMessage']>[0]);
  expect(said).toEqual([message]);
  await host.setTheme('dark');
  await eventually(() => app.getHostContext()?.theme).toBe('dark');
  // A view may not use what the host has not declared.
  await expect(app.openLink({ url: 'https://a.example' })).rejects.toMatchObject({ code: -32601 });
  await app.close();
});

test('both ends can be this class, and an extension reaches the other end', async () => {
  const codec = {
    params: async (value: unknown) => ({ valid: true as const, value }),
    result: async (value: unknown) => ({ valid: true as const, value }),
  };
  const { host } = createHost({ input: { prefill: {} }, message: {} }, { hostContext: {} });
  host.setHandler('ui/message', () => ({}));
  expect(() => host.registerExtensionMethod('ui/x/v1/y', codec)).toThrow('reserved');
  expect(() => host.registerExtensionMethod('example/v01/y', codec)).toThrow('reserved');
  host.registerExtensionMethod('example/v1/double', codec);
  host.setHandler('example/v1/double', (value) => ({ value, twice: true }));
  await expect(host.connect(new MessagePortTransport(new MessageChannel().port1))).rejects.toThrow(
    'Declared host capability requires a handler',
  );
  host.setHandler('nuvikwork/ui/input/prefill', () => ({}));
  const app = createApp();
  app.registerExtensionMethod('example/v1/double', codec);
  await connectPair(host, app);
  expect(app.getPeerCapabilities()).toMatchObject({ input: { prefill: {} } });
  expect(await app.requestExtension('example/v1/double', { n: 1 })).toMatchObject({ twice: true });
  expect(await app.request('nuvikwork/ui/input/prefill', { text: 'Hi' })).toEqual({});
  await expect(app.request('tools/call', { name: 'x' })).rejects.toThrow('declared capabilities');
  await expect(app.connect({} as AppTransport)).rejects.toThrow('only once');
  expect(host.close()).toBe(host.close());
});

test('refuses requests before the handshake has ended, and serves the next one', async () => {
  const { host } = createHost({ message: {} });
  host.setHandler('ui/message', () => ({}));
  const { send, answerTo } = await connectToPort(host);
  send({ id: 'early', method: 'ui/message', params: message });
  expect(await answerTo('early')).toMatchObject({
    error: { code: -32000, message: 'Connection is not initialized' },
  });
  send(initialize('start'));
  await answerTo('start');
  send(initialized);
  send({ id: 'later', method: 'ui/message', params: message });
  expect(await answerTo('later')).toMatchObject({ result: {} });
  send({ id: 'ping', method: 'ping' });
  expect(await answerTo('ping')).toMatchObject({ error: { code: -32601 } });
  send({ id: 'big', method: 'ui/message', params: { text: 'x'.repeat(9 * 2 ** 20) } });
  expect(await answerTo('big')).toMatchObject({ error: { code: -32000 } });
  expect(host.getState()).toBe('ready');
});

test.each<[string, object[], string]>([
  [
    'a second initialisation',
    [initialize('a'), initialize('b')],
    'Duplicate or unexpected initialization',
  ],
  [
    'a confirmation without a request',
    [initialized],
    'Initialized arrived before initialization response',
  ],
  [
    'invalid parameters',
    [{ id: 1, method: 'ui/initialize', params: {} }],
    'Invalid initialization request',
  ],
])('%s closes the connection', async (_name, messages, reason) => {
  const { host, errors } = createHost();
  const { send } = await connectToPort(host);
  for (const each of messages) send(each);
  await eventually(() => errors).toEqual([reason]);
  await eventually(() => host.getState()).toBe('closed');
  expect(host.mutable()).toBe(false);
});

test('gives up on a host that does not answer, and on a transport that does not close', async () => {
  const app = createApp({ initializationTimeoutMs: 20, closeTimeoutMs: 20 });
  const transport: AppTransport = {
    start: async () => undefined,
    send: async () => undefined,
    close: () => new Promise(() => undefined),
  };
  await expect(app.connect(transport)).rejects.toThrow('Connection initialization timed out');
  await expect(app.close()).rejects.toThrow('Transport close timed out');
  expect(app.getState()).toBe('closed');

  const controller = new AbortController();
  const cancelled = createApp();
  const connecting = cancelled.connect({ ...transport, close: async () => undefined }, controller);
  controller.abort();
  await expect(connecting).rejects.toThrow('Connection cancelled');
});

test('announces context changes once, and only after the handshake', async () => {
  const { host } = createHost({}, { hostContext: { theme: 'light', locale: 'en' } });
  const { send, answerTo, received } = await connectToPort(host);
  const changes = () =>
    received.flatMap((each) =>
      each.method === 'ui/notifications/host-context-changed' ? [each.params] : [],
    );
  await expect(host.sendHostContextChange({ theme: 'dark' })).rejects.toThrow('not ready');
  send(initialize('start'));
  expect(await answerTo('start')).toMatchObject({ result: { hostContext: { theme: 'light' } } });
  for (const theme of ['dark', 'light', 'dark'] as const) await host.setTheme(theme);
  await expect(host.setHostContext({ theme: 'dark' })).rejects.toThrow('cannot be removed');
  expect(changes()).toEqual([]);
  send(initialized);
  await eventually(changes).toEqual([{ theme: 'dark', locale: 'en' }]);
  await host.setTheme('dark');
  await host.setHostContext({ theme: 'dark', locale: 'en' });
  await eventually(() => changes().length).toBe(2);
});

test('delivers one event for the changes of one moment', async () => {
  const { host } = createHost({}, { hostContext: { theme: 'light', locale: 'en' } });
  const app = createApp({ initialHostContext: { theme: 'dark' } });
  const events: unknown[] = [];
  const themes: unknown[] = [];
  const onLanguage = vi.fn<(locale: string) => void>();
  app.addHostContextListener('hostcontextchanged', ({ changedFields }) =>
    events.push(changedFields),
  );
  app.getAppUi().theme.onChange((theme) => themes.push(theme));
  const stop = app.getAppUi().language.onChange(onLanguage);
  expect(app.getAppUi().theme.get()).toBe('dark');
  expect(() => app.addHostContextListener('other', () => undefined)).toThrow('Unknown App event');
  await connectPair(host, app);
  await eventually(() => events).toEqual([{ theme: 'light', locale: 'en' }]);
  stop();
  await host.setLanguage('zh');
  await eventually(() => events.at(-1)).toEqual({ locale: 'zh' });
  expect(themes).toEqual(['light']);
  expect(onLanguage.mock.calls).toEqual([['en']]);
  expect(app.getHostContext()).toEqual({ theme: 'light', locale: 'zh' });
});
