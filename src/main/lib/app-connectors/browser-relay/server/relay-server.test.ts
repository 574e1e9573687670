import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { get, type IncomingMessage } from 'node:http';
import { connect as connectSocket } from 'node:net';
import { promisify } from 'node:util';
import { expect, it, onTestFinished } from 'vitest';
import { browserExtensionId } from '#shared/app-connectors/browser-relay.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { FakeExtension } from '../test/fake-extension.ts';
import { ExtensionRelayServer, type RelayOptions } from './extension-relay-server.ts';
import { createPipeFrameParser, encodePipeFrame, MAX_PIPE_FRAME_BYTES } from './pipe-frames.ts';
import { BrowserTabCaptureError } from './tab-errors.ts';
import { browserTabReadTarget, normalizeBrowserTabSummary } from './tab-summary.ts';

const site = 'https://shop.test';
const file = 'file:///home/me/plan.html';

async function startRelay(options: Partial<RelayOptions> = {}) {
  const relay = new ExtensionRelayServer(0, {
    allowedExtensionIds: [browserExtensionId],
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
  // A page whose own name resolves to this computer must not even learn that the relay runs.
  const { port } = relay.getStatus();
  const ask = async (host: string) => {
    const asked = get({ host: '127.0.0.1', port, headers: { host } });
    const [response] = (await once(asked, 'response')) as [IncomingMessage];
    return response.resume().statusCode;
  };
  expect([await ask('evil.test'), await ask(`127.0.0.1:${port}`)]).toEqual([403, 204]);
});

it.runIf(process.getuid?.() === 0)('lets in no program of another user', async () => {
  const { relay } = await startRelay();
  const { port } = relay.getStatus();
  const request = [
    'GET / HTTP/1.1',
    `Host: 127.0.0.1:${port}`,
    `Origin: chrome-extension://${browserExtensionId}`,
    'Connection: Upgrade',
    'Upgrade: websocket',
    'Sec-WebSocket-Version: 13',
    'Sec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==',
    '\r\n',
  ].join('\r\n');
  const ask = async (userId: number, host: string): Promise<string> => {
    const script = `exec 3<>/dev/tcp/${host}/${port}; printf %s "$1" >&3; head -1 <&3`;
    const options = { uid: userId, gid: userId, cwd: '/' };
    const { stdout } = await promisify(execFile)('bash', ['-c', script, '', request], options);
    return stdout;
  };
  const nobody = 65_534;
  expect(await ask(0, '127.0.0.1')).toContain('101');
  expect(await ask(nobody, '127.0.0.1')).toContain('403');
  expect(await ask(nobody, '::ffff:127.0.0.1')).toContain('403');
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

it('keeps the active browser, and prefers one that has described itself', async () => {
  const { relay, connect } = await startRelay();
  const silent = await connect({ displayName: '' });
  await eventually(() => relay.getActiveV2Client()?.identified).toBe(false);
  const first = await connect();
  const second = await connect({ displayName: 'Edge' });
  expect(relay.getStatus()).toMatchObject({ activeBrowserClientId: first.id });
  relay.setActiveClient(second.id);
  expect(relay.getActiveV2Client()?.id).toBe(second.id);
  second.extension.close();
  await eventually(() => relay.getActiveV2Client()?.id).toBe(first.id);
  first.extension.close();
  await eventually(() => relay.getActiveV2Client()?.identified).toBe(false);
  silent.extension.close();
  await eventually(() => relay.getStatus().activeBrowserClientId).toBe(null);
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
