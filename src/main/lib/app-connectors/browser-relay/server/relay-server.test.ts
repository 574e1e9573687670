import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { connect as connectSocket } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { WebSocket } from 'ws';
import { browserExtensionId } from '#shared/app-connectors/browser-relay.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { FakeExtension, relayKey } from '../test/fake-extension.ts';
import { ExtensionRelayServer, type RelayOptions } from './extension-relay-server.ts';
import { createPipeFrameParser, encodePipeFrame, MAX_PIPE_FRAME_BYTES } from './pipe-frames.ts';
import { BrowserTabCaptureError } from './tab-errors.ts';
import { browserTabReadTarget, normalizeBrowserTabSummary } from './tab-summary.ts';

const site = 'https://shop.test';
const file = 'file:///home/me/plan.html';

async function startRelay(options: Partial<RelayOptions> = {}) {
  const relay = new ExtensionRelayServer(0, {
    allowedExtensionIds: [browserExtensionId],
    readKey: async () => relayKey,
    log: silentLogger,
    ...options,
  });
  await relay.start();
  onTestFinished(() => relay.stop());
  const connect = async (extension?: Parameters<typeof FakeExtension.connect>[1]) => {
    const before = relay.getBrowserClients().length;
    const connected = await FakeExtension.connect(relay.getStatus().port, extension);
    if (extension?.displayName !== '') {
      await eventually(() => relay.getBrowserClients().length).toBe(before + 1);
    }
    return { extension: connected, id: relay.getBrowserClients().at(-1)?.id ?? '' };
  };
  return { relay, connect };
}

it('lets in only the extension itself', async () => {
  for (const id of ['abc', browserExtensionId.toUpperCase(), `q${browserExtensionId.slice(1)}`]) {
    const options = { allowedExtensionIds: [id], log: silentLogger };
    expect(() => new ExtensionRelayServer(0, options)).toThrow('Invalid browser relay');
  }
  const { relay, connect } = await startRelay();
  for (const origin of ['https://evil.test', `chrome-extension://${'a'.repeat(32)}`]) {
    await expect(connect({ origin })).rejects.toThrow('403');
  }
  // The name of a page's own site may resolve to this computer.
  const { port } = relay.getStatus();
  const headers = { host: 'evil.test', origin: `chrome-extension://${browserExtensionId}` };
  const rebound = new WebSocket(`ws://127.0.0.1:${port}/extension?nonce=1`, { headers });
  await expect(once(rebound, 'open')).rejects.toThrow('403');
});

it('lets in no program that only claims to be the extension', async () => {
  const { relay, connect } = await startRelay();
  const { port } = relay.getStatus();
  const origin = `chrome-extension://${browserExtensionId}`;
  const address = `ws://127.0.0.1:${port}/extension`;
  const greet = async (url: string, answer: (challenge: Buffer) => string): Promise<void> => {
    const socket = new WebSocket(url, { origin });
    socket.once('message', (challenge: Buffer) => {
      socket.send(answer(challenge));
      socket.send('{"method":"extensionInfo","params":{"capabilities":["mcp-tools"]}}');
    });
    await once(socket, 'close');
  };
  await greet(address, () => '{}');
  await greet(`ws://127.0.0.1:${port}//`, () => '{}');
  await greet(`${address}?nonce=1`, () => '{"method":"extensionInfo"}');
  // The relay's own proof does not serve as the extension's.
  await greet(`${address}?nonce=1`, (challenge) => challenge.toString());
  const stranger = await FakeExtension.connect(port, { key: 'guess' });
  await stranger.closed;
  expect(relay.getActiveV2Client()).toBe(undefined);
  await connect();

  const { relay: keyless } = await startRelay({ readKey: () => Promise.reject(new Error('None')) });
  await expect(FakeExtension.connect(keyless.getStatus().port)).rejects.toThrow('Refused');
});

it('collects nothing of a program that has not proved to be the extension', async () => {
  const { relay } = await startRelay();
  const origin = `chrome-extension://${browserExtensionId}`;
  const url = `ws://127.0.0.1:${relay.getStatus().port}/extension?nonce=1`;
  const socket = new WebSocket(url, { origin }).on('error', () => {});
  await once(socket, 'message');
  const [megabyte, longest] = [Buffer.alloc(1_000_000), 60];
  let sent = 0;
  for (; sent < longest && socket.readyState === WebSocket.OPEN; sent++)
    await new Promise((resolve) => {
      socket.send(megabyte, { fin: false }, resolve);
    });
  expect(sent).toBeLessThan(longest);
});

it('tells an extension of the version before only that there is a new one', async () => {
  const deployment = {
    browserConnectorVersion: '1.0.1',
    browserConnectorInstallSourceId: '0b0a1a2b-1c2d-4e3f-8a4b-5c6d7e8f9a0b',
  };
  const { relay } = await startRelay({
    appInfoProvider: () => ({ ...deployment, user: { name: 'Ann' } }),
  });
  const address = `127.0.0.1:${relay.getStatus().port}`;
  // That version connects only after a successful answer.
  expect((await fetch(`http://${address}`)).ok).toBe(true);
  const origin = `chrome-extension://${browserExtensionId}`;
  const socket = new WebSocket(`ws://${address}/extension`, { origin });
  const closed = once(socket, 'close');
  const [message] = (await once(socket, 'message')) as [Buffer];
  expect(JSON.parse(message.toString())).toEqual({ method: 'appInfo', params: deployment });
  await closed;
  expect(relay.getBrowserClients()).toEqual([]);
});

it.each(['resetAndDestroy', 'pause'] as const)(
  'survives a refused page whose connection ends with "%s"',
  async (ending) => {
    const { relay } = await startRelay();
    const { port } = relay.getStatus();
    const page = connectSocket({ host: '127.0.0.1', port, allowHalfOpen: true });
    onTestFinished(() => void page.destroy());
    page.write(
      `GET / HTTP/1.1\r\nHost: 127.0.0.1:${port}\r\nOrigin: https://evil.test\r\n` +
        'Connection: Upgrade\r\nUpgrade: websocket\r\n\r\n',
    );
    const [answer] = (await once(page, 'data')) as [Buffer];
    expect(answer.toString()).toContain('403');
    page[ending]();
    await relay.stop();
    expect(relay.running).toBe(false);
  },
);

it('ignores an extension that describes itself wrongly', async () => {
  const { relay, connect } = await startRelay();
  const { extension } = await connect({ displayName: '' });
  extension.send({ method: 'extensionInfo', params: ['Chrome'] });
  await eventually(() => relay.getBrowserClients().length).toBe(1);
  expect(relay.getBrowserClients()).toMatchObject([{ displayName: 'Browser' }]);
});

it('takes the browser that connected first, and prefers one that has described itself', async () => {
  const { relay, connect } = await startRelay();
  const silent = await connect({ displayName: '' });
  await eventually(() => relay.getActiveV2Client()?.identified).toBe(false);
  const first = await connect();
  const second = await connect({ displayName: 'Edge' });
  expect(relay.getStatus()).toMatchObject({ activeBrowserClientId: first.id });
  first.extension.close();
  await eventually(() => relay.getActiveV2Client()?.id).toBe(second.id);
  second.extension.close();
  await eventually(() => relay.getActiveV2Client()?.identified).toBe(false);
  silent.extension.close();
  await eventually(() => relay.getStatus().activeBrowserClientId).toBe(null);
});

it.each(['used', 'chosen'])('waits for the browser that was %s', async (reason) => {
  const { relay, connect } = await startRelay();
  const used: string[] = [];
  const open = async (browserId: string) => {
    // Two profiles of one browser have the same name.
    const { extension, id } = await connect({ browserId });
    extension.answers['tools/invoke'] = ({ tool }) => void used.push(`${tool} in ${browserId}`);
    return { extension, id };
  };
  const isUsed = reason === 'used';
  const [work, home] = ['work', 'home'].map(() => randomUUID()) as [string, string];
  if (!isUsed) await open(home);
  const first = await open(work);
  const other = isUsed ? await open(home) : undefined;
  if (!isUsed) relay.setActiveClient(first.id);
  else await relay.invokeV2Tool('navigate', {});
  first.extension.close();
  await eventually(() => relay.getBrowserClients().length).toBe(1);
  await expect(relay.invokeV2Tool('click', {})).rejects.toThrow('The browser has disconnected');
  expect(await relay.discoverV2Tools()).toEqual([]);
  const { extension } = await open(work);
  await relay.invokeV2Tool('click', {});
  expect(used.at(-1)).toBe(`click in ${work}`);

  // The user goes on in the other browser.
  if (!other) return;
  extension.close();
  await eventually(() => relay.getBrowserClients().length).toBe(1);
  other.extension.tabs = [{ tabId: 7, url: site }];
  const [tab] = (await relay.listTabs()).tabs;
  expect(relay.getActiveV2Client()).toBe(undefined);
  const selected = { tabId: 7, expectedBrowserClientId: tab?.browserClientId };
  await relay.invokeV2Tool('read_page', selected);
  expect(used.at(-1)).toBe(`read_page in ${home}`);
  // And back again, by a click in the first one.
  other.extension.close();
  await eventually(() => relay.getBrowserClients()).toEqual([]);
  const again = await open(work);
  const params = { tab: { tabId: 1, url: site } };
  again.extension.send({ id: 1, method: 'tabs/openInChat', params });
  await eventually(() => relay.getActiveV2Client()?.id).toBe(again.id);
});

it('reads a selected page only while it shows the same site', async () => {
  const { relay, connect } = await startRelay();
  const { extension, id } = await connect({ capabilities: ['mcp-tools', 'browser-tab-handoff'] });
  const invoked: unknown[] = [];
  extension.answers['tools/invoke'] = (params) => {
    invoked.push(params.arguments);
    if (params.arguments.moves) extension.tabs = [{ tabId: 7, url: 'https://else.test/' }];
    return 'text';
  };
  const read = (more: object, tool = 'read_page') =>
    relay.invokeV2Tool(tool, {
      tabId: 7,
      expectedBrowserClientId: id,
      expectedOrigin: site,
      ...more,
    });
  extension.tabs = [{ tabId: 7, url: `${site}/plums` }];
  // The old extension would not understand what it need not check.
  expect(await read({ allow_partial: true })).toBe('text');
  expect(invoked).toEqual([{ tabId: 7 }]);
  await expect(read({ moves: true })).rejects.toThrow('The selected page changed site');
  await expect(read({})).rejects.toMatchObject({ code: 'CAPTURE_UNAVAILABLE' });
  expect(invoked).toHaveLength(2);
  await expect(read({ expectedBrowserClientId: 'gone' })).rejects.toMatchObject({
    code: 'CLIENT_NOT_ACTIVE',
  });
  await expect(read({ expectedBrowserClientId: 5 })).rejects.toThrow('Invalid selected browser');

  const newer = await connect();
  relay.setActiveClient(newer.id);
  const seen: unknown[] = [];
  newer.extension.answers['tools/invoke'] = (params) => void seen.push(params.arguments);
  const selected = { expectedBrowserClientId: newer.id };
  await read(selected, 'find');
  newer.extension.tabs = [{ tabId: 7, url: file }];
  const expectedOrigin = browserTabReadTarget(file);
  await read({ ...selected, expectedOrigin, allow_partial: true });
  expect(seen).toEqual([
    { tabId: 7, expectedOrigin: site },
    { tabId: 7, allow_partial: true },
  ]);
});

it('reports why a selected page cannot be read, and binds the tools to a browser', async () => {
  const { relay, connect } = await startRelay();
  const request = { browserClientId: 'x', tabId: 7, expectedOrigin: site };
  await expect(relay.captureBrowserTabContext(request)).rejects.toThrow('No active browser');
  const { extension, id } = await connect();
  await expect(relay.captureBrowserTabContext(request)).rejects.toThrow('is not active');
  extension.answers['tabs/captureContext'] = () => {
    throw {
      message: 'Stopped',
      code: 'CAPTURE_UNAVAILABLE',
      details: { reason: 'stopped_by_user' },
    };
  };
  const failure = relay.captureBrowserTabContext({ ...request, browserClientId: id });
  await expect(failure).rejects.toBeInstanceOf(BrowserTabCaptureError);

  const tool = (properties: object) => ({ name: 't', inputSchema: { type: 'object', properties } });
  extension.answers['tools/discover'] = () => ({ tools: [tool({ tabId: {} }), tool({ url: {} })] });
  const found = await relay.discoverV2Tools();
  expect(found.map(({ inputSchema }) => Object.keys(inputSchema.properties ?? {}))).toEqual([
    ['tabId', 'expectedBrowserClientId'],
    ['url'],
  ]);
  const lost = relay.invokeV2Tool('slow', {});
  await eventually(() => extension.received.at(-1)?.method).toBe('tools/invoke');
  extension.send({ method: 'tools/progress', params: { requestId: -1, stage: 'x' } });
  extension.close();
  await expect(lost).rejects.toThrow('The browser has disconnected');
});

it('opens a tab in a task, and tells a web socket nothing about the user', async () => {
  const opened: unknown[] = [];
  const { connect } = await startRelay({
    appInfoProvider: () => ({ appName: 'NuvikWork', user: { email: 'alex@harbour.test' } }),
    onBrowserTabOpenInChat: async (tab) => {
      opened.push(tab.title);
      return { ok: true };
    },
  });
  const { extension } = await connect();
  const ask = (id: number, url: string) =>
    extension.send({ id, method: 'tabs/openInChat', params: { tab: { tabId: 1, url } } });
  ask(1, `${site}/`);
  ask(2, 'chrome://settings/');
  await eventually(() => extension.received.filter(({ id }) => id)).toMatchObject([
    { id: 2, error: {} },
    { id: 1, result: { ok: true } },
  ]);
  expect(opened).toEqual(['Untitled']);
  const info = extension.received.find(({ method }) => method === 'appInfo');
  expect(info).toEqual({ method: 'appInfo', params: { appName: 'NuvikWork' } });
});

it.each([
  [{ tabId: 1, url: site }, true],
  [{ tabId: 1.5, url: site }, false],
  [{ tabId: 1 }, false],
  [{ tabId: 1, url: 'javascript:alert(1)' }, false],
  ['tab', false],
])('lists the tab %j: %s', (tab, isListed) => {
  const client = { id: 'c', displayName: 'Chrome', browserType: 'chrome' } as const;
  expect(normalizeBrowserTabSummary(tab, client) !== undefined).toBe(isListed);
});

it('reads frames in pieces, skips what is not JSON, and gives up after a wrong length', () => {
  const seen: unknown[] = [];
  const note = (error: Error) => void seen.push(error.message.slice(0, 34));
  const parse = createPipeFrameParser(
    (message) => seen.push(message),
    note,
    () => seen.push('broken'),
  );
  const bytes = Buffer.concat(['1', '{', '"李子"', '[2]'].map(encodePipeFrame));
  parse(bytes.subarray(0, 12));
  parse(bytes.subarray(12, -2));
  expect(seen).toEqual([1, 'Invalid native relay pipe frame: E', '李子']);
  parse(bytes.subarray(-2));
  const wrong = Buffer.alloc(4);
  wrong.writeUInt32LE(MAX_PIPE_FRAME_BYTES + 1);
  parse(Buffer.concat([wrong, encodePipeFrame('3')]));
  parse(encodePipeFrame('4'));
  expect(seen.slice(3)).toEqual([[2], 'Invalid native relay pipe frame le', 'broken']);
});
