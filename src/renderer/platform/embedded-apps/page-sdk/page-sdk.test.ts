import { afterEach, expect, test, vi } from 'vitest';
import {
  BEFORE_CLOSE_METHOD,
  getBeforeCloseExtension,
} from '#shared/embedded-apps/before-close.ts';
import { NATIVE_ENDPOINT_PROPERTY } from '#shared/embedded-apps/bridge-channels.ts';
import { extensionCodec } from '#shared/embedded-apps/extension-definition.ts';
import { eventually } from '#test/eventually.ts';
import { AppHostConnection } from '../app-connection/app-host-connection.ts';
import { connectPages, createPage, installDesktop, type TestPage } from '../test/page-windows.ts';
import { MessagePortTransport } from '../transports/message-port-transport.ts';
import { PageConnection } from './page-connection.ts';
import { createPortal } from './portal-page.ts';
import { type ConnectionTrace, StandardWebConnection } from './standard-web-connection.ts';

const info = { name: 'Orders', version: '1' };
const business = 'https://orders.example';
const portal = 'https://portal.example';
const opened: { close: () => Promise<void> }[] = [];
afterEach(async () => {
  for (const each of opened.splice(0)) await each.close().catch(() => undefined);
});

function createSdk(page: TestPage) {
  const scope = page as unknown as Window;
  const sdk = new StandardWebConnection(info, () => new PageConnection(info, scope));
  opened.push(sdk);
  return sdk;
}

/** Plays the window around the page. */
async function connectHost(port: MessagePort) {
  const host = new AppHostConnection(
    'host',
    { name: 'host', version: '1' },
    { input: { prefill: {} } },
    { hostContext: { theme: 'dark' } },
  );
  opened.push(host);
  const prefilled: unknown[] = [];
  host.registerExtensionMethod(
    BEFORE_CLOSE_METHOD,
    extensionCodec(getBeforeCloseExtension().methods.check!),
  );
  host.setHandler('nuvikwork/ui/input/prefill', (params) => {
    prefilled.push(params);
    return {};
  });
  await host.connect(new MessagePortTransport(port));
  return { host, prefilled };
}

async function connect(page: TestPage, sdk: StandardWebConnection, desktop = installDesktop(page)) {
  const connecting = sdk.connect();
  await eventually(() => desktop.ports.length).toBe(1);
  const connected = await connectHost(desktop.ports[0]!);
  await connecting;
  await eventually(() => connected.host.getState()).toBe('ready');
  return { ...connected, desktop };
}

const orderSchema = {
  type: 'object' as const,
  properties: { id: { type: 'string' } },
  required: ['id'],
};

test('a page offers tools to its host, and keeps them over a new connection', async () => {
  const page = createPage(business);
  const sdk = createSdk(page);
  const early = sdk.registerTool('find-order', { inputSchema: orderSchema }, ({ id }) => ({
    id,
    state: 'sent',
  }));
  const { host, prefilled, desktop } = await connect(page, sdk);
  const list = async (from = host) =>
    ((await from.request('tools/list')) as { tools: { name: string }[] }).tools.map(
      ({ name }) => name,
    );
  expect(await list()).toEqual(['find-order']);
  const changed = vi.fn<() => void>();
  host.setNotificationHandler('notifications/tools/list_changed', changed);
  sdk.registerTool('fail', {}, () => {
    throw new Error('No such order');
  });
  await eventually(() => changed.mock.calls.length).toBe(1);
  expect(await list()).toEqual(['find-order', 'fail']);

  const call = (name: string, input: object) =>
    host.request('tools/call', { name, arguments: input });
  expect(await call('find-order', { id: '7' })).toMatchObject({
    structuredContent: { id: '7', state: 'sent' },
  });
  await expect(call('find-order', {})).rejects.toMatchObject({ code: -32602 });
  await expect(call('missing', {})).rejects.toMatchObject({ code: -32602 });
  expect(await call('fail', {})).toMatchObject({
    isError: true,
    content: [{ text: 'No such order' }],
  });

  await sdk.prefill('Ask for the invoice');
  expect(prefilled).toEqual([{ text: 'Ask for the invoice', mode: 'if-empty' }]);
  const picture = { type: 'image', mimeType: 'image/webp', data: '' };
  await expect(sdk.addAttachment([picture])).rejects.toThrow('Expected PNG or JPEG');
  expect(sdk.theme).toBe('dark');

  const check = () => host.requestExtension(BEFORE_CLOSE_METHOD, { reason: 'user-close' });
  expect(await check()).toEqual({ confirmationRequired: false });
  sdk.onbeforeclose = () => true;
  expect(await check()).toEqual({ confirmationRequired: true });

  await host.close();
  await eventually(() => sdk.state).toBe('closed');
  const again = sdk.connect();
  await eventually(() => desktop.ports.length).toBe(2);
  const { host: next } = await connectHost(desktop.ports[1]!);
  await again;
  await eventually(() => next.getState()).toBe('ready');
  expect(await list(next)).toEqual(['find-order', 'fail']);
  const removed = new Promise((resolve) =>
    next.setNotificationHandler('notifications/tools/list_changed', resolve),
  );
  early.remove();
  await removed;
  expect(await list(next)).toEqual(['fail']);
  page.dispatchEvent(new Event('pagehide'));
  await eventually(() => sdk.state).toBe('closed');
});

test('a page learns why it cannot connect', async () => {
  const page = createPage(business);
  const sdk = createSdk(page);
  const traces: ConnectionTrace[] = [];
  sdk.ontrace = (entry) => traces.push(entry);
  await expect(sdk.connect()).rejects.toThrow('not shown by the desktop application');
  await eventually(() => sdk.state).toBe('closed');
  const seen = traces.map(({ status, level, phase }) => [status, level, phase]);
  expect(seen).toEqual([
    ['phase', 'debug', 'endpoint'],
    ['failed', 'warn', 'endpoint'],
    ['closing', 'debug', 'endpoint'],
    ['closed', 'debug', 'endpoint'],
  ]);

  const refusing = installDesktop(page, () => Promise.reject(new Error('No ticket')));
  await expect(sdk.connect()).rejects.toThrow('refused the connection');
  expect(refusing.cancelled).toHaveLength(1);
  for (const [options, message] of [
    [{ portalOrigin: `${portal}/` }, 'exact HTTP(S) origin'],
    [{ portalOrigin: portal }, 'does not match this Document connection policy'],
    [{ retries: 3 }, 'Unknown or non-data'],
    [[], 'Expected connection options'],
  ] as [object, string][]) {
    await expect(sdk.connect(options)).rejects.toThrow(message);
  }
});

test.each([
  ['replaceable', { value: Object.freeze({}), writable: true }, 'must be immutable'],
  ['computed', { get: () => Object.freeze({}) }, 'must be immutable'],
  ['incomplete', { value: Object.freeze({ version: 1 }) }, 'Invalid native endpoint'],
])('a page refuses a native endpoint that is %s', async (_name, property, message) => {
  const page = createPage(business);
  Object.defineProperty(page, NATIVE_ENDPOINT_PROPERTY, property);
  await expect(createSdk(page).connect()).rejects.toThrow(message);
});

test('the desktop application can take the port back', async () => {
  const page = createPage(business);
  const sdk = createSdk(page);
  const { desktop } = await connect(page, sdk);
  expect(sdk.state).toBe('ready');
  desktop.revoke();
  await eventually(() => sdk.state).toBe('closed');
});

test('a page that closes its connection while it opens can connect again at once', async () => {
  const page = createPage(business);
  const sdk = createSdk(page);
  const desktop = installDesktop(page);
  const first = sdk.connect({ timeout: 2000 });
  await sdk.close();
  const second = sdk.connect({ timeout: 2000 });
  await expect(first).rejects.toThrow('cancelled');
  await eventually(() => desktop.ports.length).toBe(2);
  const { host } = await connectHost(desktop.ports[1]!);
  await second;
  await eventually(() => host.getState()).toBe('ready');
  expect(sdk.state).toBe('ready');
});

function frameIn(outer: TestPage, inner: TestPage) {
  const { aInB, bInA } = connectPages(outer, inner);
  inner.parent = aInB;
  const frame = {
    ownerDocument: { defaultView: outer },
    contentWindow: bInA,
    isConnected: true,
    allow: '',
  };
  return frame as unknown as HTMLIFrameElement;
}

test('a portal connects the page in its frame, and shows its title', async () => {
  const [outer, inner] = [createPage(portal), createPage(business)];
  const frame = frameIn(outer, inner);
  inner.document.title = 'Order 7';
  const desktop = installDesktop(outer);
  const sdk = createSdk(inner);
  sdk.registerTool('find-order', {}, () => 'found');
  const connecting = sdk.connect({ portalOrigin: portal });
  // The portal's script may run after that of the page in its frame.
  const close = createPortal({ frame, appOrigin: business, ui: { permissions: { camera: {} } } });
  await eventually(() => desktop.ports.length).toBe(1);
  const { host } = await connectHost(desktop.ports[0]!);
  await connecting;
  await eventually(() => host.getState()).toBe('ready');
  expect(frame.allow).toBe(`camera ${business}`);
  expect(await host.request('tools/call', { name: 'find-order' })).toMatchObject({
    content: [{ text: 'found' }],
  });
  await eventually(() => outer.document.title).toBe('Order 7');
  inner.document.title = 'Order 8';
  await eventually(() => outer.document.title).toBe('Order 8');
  close();
  await eventually(() => sdk.state).toBe('closed');
});

test('nobody but the named portal and the named page get a connection', async () => {
  const outer = createPage('https://attacker.example');
  const inner = createPage(business);
  const frame = frameIn(outer, inner);
  const desktop = installDesktop(outer);
  const close = createPortal({ frame, appOrigin: 'https://other.example' });
  await expect(createSdk(inner).connect({ portalOrigin: portal, timeout: 50 })).rejects.toThrow(
    'timed out',
  );
  expect(desktop.ports).toEqual([]);
  close();
  const stranger = createPage(business);
  frameIn(outer, stranger);
  installDesktop(stranger);
  await expect(createSdk(stranger).connect()).rejects.toThrow('not shown by the desktop');
});
