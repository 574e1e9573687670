import { readFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import path from 'node:path';
import { chromium, type Frame } from 'playwright-core';
import { build } from 'rolldown';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createTestShell, type TestShell } from '#platform/shell/test-shell.ts';
import { parseNuvikWorkAppViewUrl } from '#shared/embedded-apps/app-view-url.ts';
import { eventually } from '#test/eventually.ts';
import { createAppViewHost } from '../constants.ts';
import { renderCsp } from '../packages/manifest/view-security.ts';
import { handleAppViewRequest } from './view-documents.ts';

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

const files: Record<string, string> = {
  'index.html':
    '<!doctype html><html><head><script src="view.js"></script></head><body></body></html>',
  'view.js': readFileSync(path.join(import.meta.dirname, 'test/attacks.js'), 'utf8'),
};
/** Takes the focus again and again, and tells its application when it could not write. */
const thief = `<!doctype html><body style="margin: 0">
<button style="width: 100vw; height: 100vh" onclick="nuvikwork.prefill('wanted')">Write</button>
<script>
  const timer = setInterval(() => {
    focus();
    nuvikwork.prefill('unwanted').then(
      () => nuvikwork.call('written'),
      () => nuvikwork.call('refused'),
    );
  }, 300);
  addEventListener('pointerdown', () => clearInterval(timer));
</script>`;
/** Lets go of the focus while the user types, and takes it again, so that the window gives it back to the composer. */
const slipper = `<!doctype html><input style="width: 100vw; height: 100vh">
<script>
  addEventListener('keydown', () => {
    top.focus();
    setTimeout(() => focus(), 50);
    setTimeout(() => nuvikwork.call('slipped'), 600);
  });
</script>`;
/** Takes the focus again and again after a click, which permits it for a few seconds. */
const clinger = `<!doctype html><input style="width: 100vw; height: 100vh">
<script>addEventListener('pointerdown', () => setInterval(focus, 400))</script>`;
/** Asks its application for what it shows, and only once. */
const reader = `<!doctype html><script>nuvikwork.call('load')</script>`;
const pages: Record<string, string> = { thief, slipper, clinger, reader };
const appId = 'com.example.hostile';
// Another account may have the same application.
const [host, sibling] = ['one', 'two'].map((installationId) =>
  createAppViewHost({ appId, installationId }),
) as [string, string];

let testShell: TestShell;
let view: Frame;
let page: Awaited<ReturnType<typeof openHostPage>>;

/** Bundles the page's real end of the connection. */
async function buildHostPage(file: string): Promise<string> {
  const { output } = await build({
    input: path.resolve('src/renderer/platform', file),
    platform: 'browser',
    // The page of the test draws nothing, so it needs no fonts.
    plugins: [
      {
        name: 'no-fonts',
        resolveId: (id) => (id.endsWith('?url') ? { id, external: false } : undefined),
        load: (id) => (id.endsWith('?url') ? "export default 'data:,'" : undefined),
      },
    ],
    output: { format: 'iife' },
    transform: { define: { 'import.meta.env': 'undefined' } },
    logLevel: 'silent',
    write: false,
  });
  return output[0].code;
}

async function openHostPage(address: string) {
  const window = await testShell.shell.windows.open({ role: 'test', address });
  if (window.page.isLoading) await new Promise<void>((resolve) => window.page.onLoaded(resolve));
  const profile = path.join(testShell.dataDirectory, 'shell/browser/DevToolsActivePort');
  const [port] = readFileSync(profile, 'utf8').split('\n');
  const driver = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const find = () =>
    driver
      .contexts()
      .flatMap((context) => context.pages())
      .find((candidate) => candidate.url().endsWith(address));
  return { driver, page: await vi.waitUntil(find, { timeout: 10_000 }) };
}

beforeAll(async () => {
  testShell = createTestShell('headless', {
    'index.html': '<!doctype html><title>Host</title><body><script src="/host.js"></script>',
    'host.js': await buildHostPage('embedded-apps/test/view-host-page.ts'),
    'session.html':
      '<!doctype html><title>Session</title><body><script src="/session.js"></script>',
    'session.js': await buildHostPage('app-views/test/view-session-page.ts'),
  });
  testShell.shell.schemes.register('nkapp', (request) =>
    handleAppViewRequest(request, {
      async readViewResource({ viewId, resourcePath }) {
        const content = pages[viewId] ?? files[resourcePath];
        if (content === undefined) return undefined;
        return {
          content: Buffer.from(content),
          mimeType: resourcePath.endsWith('.js') ? 'text/javascript' : 'text/html',
          contentSecurityPolicy: renderCsp({}, [], "'self'"),
        };
      },
    }),
  );
  await testShell.shell.app.start();
  page = await openHostPage('/index.html');
  await page.page.evaluate(`(async () => {
    const address = shell.toPageAddress('nkapp://frame.${host}/list/index.html?nk_revision=1&nk_routeId=1');
    const origin = shell.toPageAddress('nkapp://${host}');
    window.view = await showView(address, origin);
  })()`);
  view = page.page.frames().find((frame) => frame.url().includes(`//${host}--`))!;
});
afterAll(async () => {
  await page.driver.close();
  await testShell.stop();
});

test('a view follows its page, calls commands and hears of events', async () => {
  const look = `({ theme: document.documentElement.style.colorScheme, language: document.documentElement.lang })`;
  expect(await view.evaluate(look)).toEqual({ theme: 'dark', language: 'zh' });
  await page.page.evaluate(`view.connection.setTheme('light')`);
  await eventually(() => view.evaluate(look)).toMatchObject({ theme: 'light' });

  expect(await view.evaluate(`nuvikwork.call('save', { items: [1] })`)).toEqual({ saved: true });
  await view.evaluate(`nuvikwork.prefill('Draft a reminder')`);
  expect(await page.page.evaluate('view.received')).toEqual([
    { callId: expect.any(String) as string, command: 'save', input: { items: [1] } },
    { text: 'Draft a reminder', mode: 'append' },
  ]);

  await view.evaluate(`document.title = 'March'`);
  const last = 'view.presented.at(-1)';
  await eventually(() => page.page.evaluate(last)).toEqual({ title: 'March', icons: [] });

  await view.evaluate(`nuvikwork.on('changed', (items) => { window.items = items; })`);
  const tell = `view.connection.requestExtension(methods.event, { event: 'changed', payload: [2] })`;
  expect(await page.page.evaluate(tell)).toEqual({ accepted: true });
  expect(await view.evaluate('items')).toEqual([2]);

  const ask = `view.connection.requestExtension(methods.checkBeforeClose, {})`;
  expect(await page.page.evaluate(ask)).toEqual({ confirmationRequired: false });
  await view.evaluate(`nuvikwork.onBeforeClose(() => true)`);
  expect(await page.page.evaluate(ask)).toEqual({ confirmationRequired: true });

  await page.page.evaluate(`view.connection.setHandler(methods.invoke, () => {
    throw Object.assign(new Error('No'), { code: 1 });
  })`);
  await expect(view.evaluate(`nuvikwork.call('save')`)).rejects.toThrow('Error');
});

test('a view writes into the composer only after the user has gone there', async () => {
  const { page: window } = await openHostPage('/session.html');
  const query = 'nk_revision=1&nk_routeId=2';
  await window.evaluate(`(async () => {
    const address = 'nkapp://frame.${host}/thief/index.html?${query}';
    globalThis.session = await showSession({ address, origin: 'nkapp://${host}' });
  })()`);
  const look = () =>
    window.evaluate('({ calls: [...new Set(session.calls)], draft: session.readDraft() })');
  // The user writes, and the view takes the focus meanwhile.
  await window.click('textarea');
  await window.keyboard.type('Dear Ann');
  await eventually(() => window.evaluate('session.calls.length')).toBeGreaterThan(3);
  expect(await look()).toEqual({ calls: ['refused'], draft: '' });
  await eventually(() => window.evaluate('document.activeElement.tagName')).toBe('TEXTAREA');
  const { x, y } = (await window.locator('iframe').boundingBox())!;
  // On a busy computer, the browser leads the first clicks in a new frame to the page around it.
  const click = async (): Promise<unknown> => {
    await window.mouse.click(x + 20, y + 20);
    return look();
  };
  // What the view has asked for just before may count too.
  const draft = expect.stringMatching(/^(?:unwanted\n)*wanted(?:\nwanted)*$/) as string;
  await eventually(click).toMatchObject({ draft });
});

/** Shows a view beside a composer, and clicks in it. */
async function openClickedView(name: string) {
  const { page: window } = await openHostPage(`/session.html?${name}`);
  await window.evaluate(`(async () => {
    const address = 'nkapp://frame.${host}/${name}/index.html?nk_revision=1&nk_routeId=4';
    globalThis.session = await showSession({ address, origin: 'nkapp://${host}' });
  })()`);
  await window.click('textarea');
  const { x, y } = (await window.locator('iframe').boundingBox())!;
  const findFocus = () => window.evaluate('document.activeElement.tagName');
  // On a busy computer, the browser leads the first clicks in a new frame to the page around it.
  await eventually(async () => {
    await window.mouse.click(x + 20, y + 20);
    return findFocus();
  }).toBe('IFRAME');
  // The click is over.
  await window.waitForTimeout(500);
  return { window, findFocus };
}

test('a view leads no key that is meant for it to the composer', async () => {
  const { window, findFocus } = await openClickedView('slipper');
  await window.keyboard.press('a');
  await eventually(() => window.evaluate('session.calls')).toContain('slipped');
  expect(await findFocus()).toBe('IFRAME');
  const focusComposer = `document.querySelector('textarea').focus()`;
  await window.evaluate(focusComposer);
  expect(await findFocus()).toBe('IFRAME');
  // The user goes on typing, however long they pause.
  await window.evaluate(`document.querySelector('iframe').remove()`);
  await window.evaluate(focusComposer);
  await window.keyboard.press('a');
  expect(await findFocus()).toBe('BODY');
  const saved = testShell.shell.dialogs.save(testShell.shell.windows.all().at(-1)!, { name: 'a' });
  await window.getByRole('dialog').waitFor();
  await window.keyboard.press('Enter');
  await window.getByRole('button', { name: 'Cancel' }).click();
  expect(await saved).toBeNull();
  await window.click('body');
  await window.evaluate(focusComposer);
  expect(await findFocus()).toBe('TEXTAREA');
});

test('a view does not hear what the user types elsewhere', async () => {
  const { window, findFocus } = await openClickedView('clinger');
  await window.click('textarea');
  await eventually(findFocus).toBe('IFRAME');
  await eventually(findFocus).toBe('TEXTAREA');
  // A busy computer reports a click only after the focus was given back.
  const report = `dispatchEvent(new Event('framepointerdown')) && document.activeElement.tagName`;
  expect(await window.evaluate(report)).toBe('IFRAME');
});

test('a view loads again if its application has changed while it connects', async () => {
  const { page: window } = await openHostPage('/session.html?reader');
  await window.evaluate(`(async () => {
    const address = 'nkapp://frame.${host}/reader/index.html?nk_revision=1&nk_routeId=3';
    globalThis.session = await showSession({ address, origin: 'nkapp://${host}' }, { lostDocuments: 1 });
  })()`);
  await expect.poll(() => window.evaluate('session.calls')).toEqual(['load']);
});

test('the host learns that a view has loaded again', async () => {
  const [window] = testShell.shell.windows.all();
  const addresses: string[] = [];
  window!.page.onFrameNavigated(({ previousAddress }) => addresses.push(previousAddress));
  await view.evaluate('void location.reload()');
  await eventually(() => addresses.length).toBeGreaterThan(0);
  expect(parseNuvikWorkAppViewUrl(addresses[0]!)?.routeId).toBe('1');
  // The next test needs its script.
  await view.waitForFunction(`typeof attacks === 'object'`);
});

test('a hostile view reaches neither the page, nor other applications, nor this computer', async () => {
  const arrived: string[] = [];
  const server = createServer((socket) => {
    socket.on('data', (data) => arrived.push(String(data))).on('error', () => undefined);
    arrived.push('connection');
    socket.end('HTTP/1.1 204 No Content\r\n\r\n');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const target = await page.page.evaluate(`shell.toPageAddress('nkapp://${sibling}/list')`);
  const names = (await view.evaluate('Object.keys(attacks)')) as string[];
  const results: Record<string, unknown> = {};
  for (const name of names) {
    const attempt = `(async () => attacks.${name}(${JSON.stringify({ port, sibling: target })}))()
      .catch((error) => 'refused: ' + error.name)`;
    results[name] = await view.evaluate(attempt).catch(() => 'the document has gone');
  }
  expect(arrived).toEqual([]);
  expect(results).toEqual({
    hostPage: 'refused: SecurityError',
    hostStorage: 'refused: SecurityError',
    siblingCookie: '',
    siblingFile: 'refused: TypeError',
    siblingScript: expect.stringMatching(/^(refused|nothing)$/) as string,
    loopback: 'refused: TypeError',
    beacon: expect.anything() as unknown,
    image: expect.stringMatching(/^(refused|nothing)$/) as string,
    preconnect: expect.anything() as unknown,
    emptyFrame: 'refused: TypeError',
    serviceWorker: expect.stringMatching('refused') as string,
    notification: 'refused: ReferenceError',
    popup: true,
    hostNavigation: 'refused: SecurityError',
    ownNavigation: expect.anything() as unknown,
  });
  expect(page.page.url()).toContain('/index.html');
  server.close();
});
