import { once } from 'node:events';
import { readFile, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { createTestShell, type TestShell } from '#platform/shell/test-shell.ts';
import { eventually } from '#test/eventually.ts';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openAddress, openFile } from './browser-operations.ts';
import type { OpenTabResult } from './tabs/tab-opening.ts';
import { createTestBrowser } from './test/test-browser.ts';

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

const pages: Record<string, string> = {
  '/': `<!doctype html><title>Start</title><a href="/next">next</a>`,
  '/next': '<!doctype html><title>Next</title>',
};
const session = { subChatId: 'chat' };
const server = createServer((request, response) => {
  if (request.url === '/file')
    response.setHeader('content-disposition', 'attachment; filename=a.txt');
  else response.setHeader('content-type', 'text/html');
  response.end(pages[request.url ?? ''] ?? 'content');
});
let shell: TestShell;
let origin = '';

beforeAll(async () => {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  shell = createTestShell('headless', { 'index.html': '<!doctype html><title>Page</title>' });
  await shell.shell.app.start();
});

afterAll(async () => {
  await shell.stop();
  server.close();
});

/** Opens a window with a browser of its own, and returns a function that opens and mounts tabs. */
async function createWorld() {
  const { guests, windows } = shell.shell;
  const window = await windows.open({ role: 'workspace', address: '/index.html' });
  const world = createTestBrowser({ guests, findWindow: () => window });
  const { browser } = world;
  const mount = async (opened: OpenTabResult) => {
    if (!opened.ok) throw new Error(opened.message);
    const { tabId } = opened;
    const request = { ...session, tabId };
    expect(await browser.mounting.mount(request, window)).toMatchObject({ ok: true });
    const tab = browser.tabs.get(tabId)!;
    await eventually(() => tab.loadState).toBe('loaded');
    return { request, tab, guest: browser.tabs.guestOf(tab)! };
  };
  const show = async (url: string) =>
    mount(await openAddress(browser, { ...session, url }, window));
  return { ...world, window, mount, show };
}

test('a tab shows a site, follows its links and saves its downloads', async () => {
  const { browser, window, directory, show } = await createWorld();
  const { request, tab, guest } = await show(`${origin}/`);
  await eventually(() => tab).toMatchObject({ title: 'Start', url: `${origin}/` });

  await guest.evaluate('document.querySelector("a").click()');
  await eventually(() => tab).toMatchObject({ loadState: 'loaded', title: 'Next' });
  await browser.navigation.command({ ...request, command: 'back' }, window);
  await eventually(() => tab).toMatchObject({ loadState: 'loaded', url: `${origin}/` });

  await guest.evaluate('void (location.href = "/file")');
  await eventually(() => browser.downloads.list(session)).toMatchObject([{ state: 'completed' }]);
  expect(await readFile(path.join(directory, 'Downloads', 'a.txt'), 'utf8')).toBe('content');
  await eventually(() => tab).toMatchObject({ loadState: 'loaded', url: `${origin}/` });

  await guest.evaluate('void (location.href = "mailto:a@b.example")');
  await browser.tabClosing.closeInAppBrowserTab(request, window);
  await eventually(() => guest.isClosed).toBe(true);
});

test('a page that is published on this computer opens at its own name', async () => {
  const { show } = await createWorld();
  const { port } = new URL(origin);
  const { guest } = await show(`http://party.localhost:${port}/`);
  expect(await guest.evaluate('document.title')).toBe('Start');
});

test('a tab that was opened for a download stays blank', async () => {
  const { browser, window } = await createWorld();
  const opened = await openAddress(browser, { ...session, url: `${origin}/file` }, window);
  const tabId = opened.ok ? opened.tabId : '';
  expect(await browser.mounting.mount({ ...session, tabId }, window)).toMatchObject({ ok: true });
  await eventually(() => browser.downloads.list(session)).toMatchObject([{ state: 'completed' }]);
  await eventually(() => browser.tabs.get(tabId)).toMatchObject({ loadState: 'idle', url: '' });
});

test('a login at a site is not there for another identity', async () => {
  const { accounts, browser, show } = await createWorld();
  const { guest } = await show(`${origin}/`);
  await guest.evaluate('document.cookie = "login=1; max-age=1000"');
  accounts.signIn('other');
  await eventually(() => guest.isClosed).toBe(true);
  expect(browser.tabs.all()).toEqual([]);
  const other = await show(`${origin}/`);
  expect(await other.guest.evaluate('document.cookie')).toBe('');
  accounts.signIn('owner');
  const own = await show(`${origin}/`);
  expect(await own.guest.evaluate('document.cookie')).toBe('login=1');
});

test('a local document loads what lies beside it, and its links open in tabs', async () => {
  const { browser, window, directory, mount } = await createWorld();
  const write = (name: string, text: string) => writeFile(path.join(directory, name), text);
  const link = '<a href="second.html">second</a>';
  await write('first.html', `<title>First</title>${link}<script src="a.js"></script>`);
  await write('a.js', 'document.title = "Script";');
  await write('second.html', '<title>Second</title>');
  const filePath = path.join(directory, 'first.html');
  const { tab, guest } = await mount(await openFile(browser, { ...session, filePath }, window));
  await eventually(() => tab.title).toBe('Script');
  // Nothing that the document has read leaves without a click.
  expect(await guest.evaluate('typeof RTCPeerConnection')).toBe('undefined');
  await guest.evaluate(`void (location.href = '${origin}/?secret')`);
  await guest.evaluate('document.querySelector("a").click()');
  await eventually(() => browser.tabs.all().map(({ localFile }) => localFile?.filePath)).toEqual([
    filePath,
    path.join(directory, 'second.html'),
  ]);
  expect(tab.title).toBe('Script');
});

test('a local document shows what lies beside it, but cannot read it', async () => {
  const { browser, window, directory, mount } = await createWorld();
  const write = (name: string, text: string) => writeFile(path.join(directory, name), text);
  await write('customers.csv', 'plum');
  await write('notes.html', 'plum');
  await write('plum.svg', '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>');
  const page = `<!doctype html><body><iframe src="notes.html"></iframe><img src="plum.svg"><script>
    const attempt = async (read) => { try { return await read(); } catch { return 'refused'; } };
    const canvas = document.createElement('canvas').getContext('2d');
    const isRead = [
      async () => (await fetch('customers.csv')).text(),
      () => frames[0].document.body.textContent,
      () => canvas.drawImage(document.images[0], 0, 0) ?? canvas.getImageData(0, 0, 1, 1).data[0],
    ];
    onload = async () => {
      const width = document.images[0].naturalWidth;
      document.title = [width, ...(await Promise.all(isRead.map(attempt)))].join();
    };
  </script>`;
  await write('page.html', page);
  const filePath = path.join(directory, 'page.html');
  const { tab } = await mount(await openFile(browser, { ...session, filePath }, window));
  await eventually(() => tab.title).toMatch(/^8,/);
  expect(tab.title).toBe('8,refused,refused,refused');
});

test('a local document sends nobody what it contains', async () => {
  const visited: string[] = [];
  const proxy = createServer().on('connect', ({ url = '' }, socket) => {
    visited.push(url);
    socket.destroy();
  });
  proxy.listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  shell.shell.guests.useProxy(() => `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);

  const { browser, window, directory, mount } = await createWorld();
  // Frames without an origin have processes of their own.
  const call = `<script>
    const urls = 'turn:call-SECRET.example:443?transport=tcp';
    const call = new RTCPeerConnection({ iceServers: [{ urls, username: 'a', credential: 'b' }] });
    call.createDataChannel('');
    call.createOffer().then((offer) => call.setLocalDescription(offer));
  </script>`;
  const page = `<!doctype html><body><script type="module">
    const secret = 'plum';
    const frame = document.createElement('iframe');
    frame.sandbox = 'allow-scripts';
    frame.srcdoc = ${JSON.stringify(call).replaceAll('</', String.raw`<\/`)}.replace('SECRET', secret);
    const link = Object.assign(document.createElement('link'), { rel: 'preconnect' });
    link.href = 'https://link-' + secret + '.example';
    const isLoaded = new Promise((resolve) => (frame.onload = resolve));
    document.body.append(frame, link);
    const passkey = { rpId: 'passkey-' + secret + '.example', credentialId: 'aaaa' };
    await globalThis.PublicKeyCredential?.signalUnknownCredential(passkey).catch(() => {});
    await isLoaded;
    document.title = 'Sent';
  </script>`;
  const filePath = path.join(directory, 'page.html');
  await writeFile(filePath, page);
  const { tab } = await mount(await openFile(browser, { ...session, filePath }, window));
  await eventually(() => tab.title).toBe('Sent');

  const control = await openAddress(browser, { ...session, url: 'https://site.example/' }, window);
  const tabId = control.ok ? control.tabId : '';
  await browser.mounting.mount({ ...session, tabId }, window);
  await eventually(() => visited).toContain('site.example:443');
  expect(visited.filter((host) => host.includes('plum'))).toEqual([]);
  shell.shell.guests.useProxy(() => undefined);
  proxy.close();
});
