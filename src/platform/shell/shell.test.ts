import { once } from 'node:events';
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { chromium, type Browser, type Page as TestPage } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { CodedError } from '#shared/errors.ts';
import { eventually } from '#test/eventually.ts';
import type { Shell, ShellWindow } from './api.ts';
import { createTestShell, type TestShell } from './test-shell.ts';

// Browser tests are slow when many run at once.
vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 });

// One real browser serves the whole file; every test opens a window of its own.
let test: TestShell;
let shell: Shell;
let driver: Browser;

async function connectDriver(): Promise<Browser> {
  const profile = path.join(test.dataDirectory, 'shell/browser/DevToolsActivePort');
  const [port] = readFileSync(profile, 'utf8').split('\n');
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`);
}

beforeAll(async () => {
  const page = '<!doctype html><head><title>Page</title></head><input type="file"><p>Hello</p>';
  test = createTestShell('headless', { 'index.html': page, 'other.html': page });
  shell = test.shell;
  // After a crash, this computer may have another name on the next network.
  const profile = path.join(test.dataDirectory, 'shell/browser');
  mkdirSync(profile, { recursive: true });
  symlinkSync('earlier-name-4194304', path.join(profile, 'SingletonLock'));
  await shell.app.start();
  driver = await connectDriver();
});
afterEach(async () => {
  for (const window of shell.windows.all()) await window.close({ force: true });
});
afterAll(async () => {
  await driver.close();
  await test.stop();
});

/** Opens a window and returns it with a driver for its page. */
async function openWindow(address: string): Promise<{ window: ShellWindow; page: TestPage }> {
  const window = await shell.windows.open({ role: 'test', address });
  if (window.page.isLoading) await new Promise<void>((resolve) => window.page.onLoaded(resolve));
  const findPage = (): TestPage | undefined =>
    driver
      .contexts()
      .flatMap((context) => context.pages())
      .find((candidate) => candidate.url().endsWith(address));
  const page = await vi.waitUntil(findPage, { timeout: 10_000 });
  return { window, page };
}

it('carries values between a page and the main process as they are', async () => {
  const values = {
    date: new Date(0),
    map: new Map([['key', new Set([1n, undefined])]]),
    numbers: [Number.NaN, Infinity, -0.5],
    bytes: new Uint8Array([0, 255, 7]),
    missing: undefined,
    $shell: 'a field that looks like ours',
  };
  let received: unknown;
  shell.ipc.handle('values', (_from, value) => {
    received = value;
    return { ...values, more: new Uint8Array(70_000).fill(9) };
  });
  const { window } = await openWindow('/index.html?values');
  const answer = await window.page.evaluate(`(async () => {
    const answer = await shell.invoke('values', {
      date: new Date(0),
      map: new Map([['key', new Set([1n, undefined])]]),
      numbers: [NaN, Infinity, -0.5],
      bytes: new Uint8Array([0, 255, 7]),
      missing: undefined,
      $shell: 'a field that looks like ours',
    });
    return [answer.date instanceof Date, answer.map.get('key').has(1n), answer.more[69999], Object.keys(answer).join()];
  })()`);
  expect(received).toStrictEqual(values);
  expect(answer).toEqual([true, true, 9, 'date,map,numbers,bytes,missing,$shell,more']);
});

it('answers requests, failures and channels of one document', async () => {
  shell.ipc.handleSync('start-up', (from) => ({ role: from.window.role, address: from.address }));
  shell.ipc.handle('fails', () => {
    throw new CodedError('CHAT_NOT_FOUND', { details: { kind: 'task', id: 7 } });
  });
  const closed: string[] = [];
  shell.ipc.acceptChannels('count', (channel, from) => {
    channel.listen(
      (message) => channel.post(Number(message) + 1),
      () => closed.push(from.documentId),
    );
  });
  const { window } = await openWindow('/index.html?requests');
  expect(await window.page.evaluate(`shell.invokeSync('start-up')`)).toEqual({
    role: 'test',
    address: '/index.html?requests',
  });
  const failure = `shell.invoke('fails').catch(({ message, code, trpcDetails }) => ({ message, code, trpcDetails }))`;
  expect(await window.page.evaluate(failure)).toEqual({
    message: 'CHAT_NOT_FOUND',
    code: 'CHAT_NOT_FOUND',
    trpcDetails: { kind: 'task', id: 7 },
  });
  const count = `new Promise((resolve) => { const channel = shell.channel('count'); channel.listen(resolve); channel.post(1); })`;
  expect(await window.page.evaluate(count)).toBe(2);

  const before = await window.page.evaluate('shell.documentId');
  const unloaded = new Promise((resolve) => window.page.onUnloaded(resolve));
  await window.page.reload();
  expect(await unloaded).toEqual({ documentId: before });
  expect(closed).toEqual([before]);
});

it('lets a page that nobody has touched play and record sound', async () => {
  const { window } = await openWindow('/index.html?sound');
  const startAudio = `(async () => {
    const context = new AudioContext();
    await Promise.race([context.resume(), new Promise((resolve) => setTimeout(resolve, 500))]);
    return context.state;
  })()`;
  expect(await window.page.evaluate(startAudio)).toBe('suspended');
  await window.page.evaluate('0', { withUserGesture: true });
  expect(await window.page.evaluate(startAudio)).toBe('running');
});

it('keeps tickets out of addresses and the fragment of the page in them', async () => {
  const { window, page } = await openWindow('/index.html?a=1#/route/2');
  await eventually(() => page.evaluate('history.length')).toBe(1);
  await page.reload();
  await page.evaluate(`history.pushState(null, '', '/index.html?a=2#/route/3')`);
  await eventually(() => window.page.address).toBe('/index.html?a=2#/route/3');
  await window.page.load('/other.html#/route/3');
  await eventually(() => page.url()).toBe('http://app.localhost/other.html#/route/3');
  expect(await window.page.evaluate(`shell.invoke('nothing').catch((error) => error.code)`)).toBe(
    'NO_HANDLER',
  );
});

it('shows a scheme in a page but lets its documents into nothing', async () => {
  shell.schemes.register('notes', async (request) => {
    const body = `<p>${request.url}</p><script>document.title = typeof shell</script>`;
    return new Response(body, { headers: { 'content-type': 'text/html' } });
  });
  const { window, page } = await openWindow('/index.html?scheme');
  await page.evaluate(`{
    const frame = document.createElement('iframe');
    frame.src = shell.toPageAddress('notes://book/a%20b.html?x=1');
    document.body.append(frame);
  }`);
  const frame = page.frameLocator('iframe');
  await frame.getByText('notes://book/a%20b.html?x=1').waitFor();
  expect(await frame.locator('html').evaluate(() => document.title)).toBe('undefined');
  const url = page.frames()[1]?.url() ?? '';
  expect(shell.schemes.toLogicalAddress(url)).toBe('notes://book/a%20b.html?x=1');
  expect(await window.page.evaluate(`shell.toLogicalAddress('${new URL(url).origin}')`)).toBe(
    'notes://book',
  );

  const changes: unknown[] = [];
  window.page.onFrameNavigated((change) => changes.push(change));
  for (const next of ['notes://book/next', 'notes://other/page']) {
    await page.evaluate(`document.querySelector('iframe').src = shell.toPageAddress('${next}')`);
    await frame.getByText(next).waitFor();
  }
  const last = { previousAddress: 'notes://book/next', address: 'notes://other/page' };
  await eventually(() => changes.at(-1)).toEqual(last);
});

it('keeps the hosts of a scheme apart, as different sites', async () => {
  shell.schemes.register('papers', async () => {
    return new Response('<p>Paper</p>', { headers: { 'content-type': 'text/html' } });
  });
  const { page } = await openWindow('/index.html?hosts');
  await page.evaluate(`for (const host of ['one', 'two']) {
    const frame = document.createElement('iframe');
    frame.name = host;
    frame.src = shell.toPageAddress('papers://' + host + '/');
    document.body.append(frame);
  }`);
  for (const host of ['one', 'two']) {
    await page.frameLocator(`iframe[name=${host}]`).getByText('Paper').waitFor();
  }
  const [one, two] = [page.frame('one')!, page.frame('two')!];
  await one.evaluate(() => {
    const names = location.hostname.split('.');
    for (const [index] of names.entries()) {
      const domain = names.slice(index).join('.');
      document.cookie = `paper=1; domain=${domain}; Secure; SameSite=None; Partitioned`;
    }
  });
  expect(await two.evaluate(() => document.cookie)).toBe('');
  // One site has one process, which a busy document would hold up for all of them.
  let isBusy = true;
  const busy = one.evaluate(() => {
    for (const end = Date.now() + 3000; Date.now() < end;);
  });
  void busy.then(() => (isBusy = false));
  await two.evaluate(() => 1);
  expect(isBusy).toBe(true);
  await busy;
});

it('asks before a window closes, whoever closes it', async () => {
  const { window, page } = await openWindow('/index.html?closing');
  const answers = [false, false, true];
  let asked = 0;
  window.onClosing(async () => answers[asked++] ?? true);
  expect(await window.close()).toBe(false);
  // The page learns asynchronously that it must block closing.
  const isHeld = `navigator.userActivation.hasBeenActive &&
    !dispatchEvent(new Event('beforeunload', { cancelable: true }))`;
  await eventually(() => page.evaluate(isHeld)).toBe(true);

  // Close as the title bar's button does. The listener keeps the driver from dismissing the page's dialog.
  page.on('dialog', () => {});
  const session = await page.context().newCDPSession(page);
  await session.send('Page.close');
  await eventually(() => asked).toBe(2);
  // Navigation does not count as closing.
  await page.reload();
  expect([asked, window.isClosed]).toEqual([2, false]);

  const closed = new Promise<void>((resolve) => window.onClosed(resolve));
  await session.send('Page.close');
  await closed;
  expect(shell.windows.all()).not.toContain(window);
});

it('moves windows and remembers their normal bounds', async () => {
  const { window, page } = await openWindow('/index.html?bounds');
  const bounds = { x: 40, y: 50, width: 600, height: 400 };
  await window.setBounds(bounds);
  await window.setState('maximized');
  expect([await window.getState(), await window.getBounds()]).toEqual(['maximized', bounds]);
  await window.setState('minimized');
  await window.focus();
  expect(await window.getState()).toBe('normal');

  const person = await page.context().newCDPSession(page);
  const { windowId } = await person.send('Browser.getWindowForTarget');
  await person.send('Browser.setWindowBounds', { windowId, bounds: { left: 70, top: 80 } });
  await window.close();
  expect(await window.getBounds()).toEqual({ ...bounds, x: 70, y: 80 });
});

it('notices that the user brings back a window that could only be minimised', async () => {
  const { window, page } = await openWindow('/index.html?hidden');
  await window.hide();
  expect([window.isHidden, await window.getState()]).toEqual([true, 'minimized']);
  const session = await page.context().newCDPSession(page);
  const { windowId } = await session.send('Browser.getWindowForTarget');
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
  expect([await window.getState(), window.isHidden]).toEqual(['normal', false]);
});

it('reports the graphics adapters and a crash of the GPU process', async () => {
  const [adapter] = await shell.app.graphicsAdapters();
  expect(adapter).toMatchObject({ vendorId: expect.any(Number), deviceId: expect.any(Number) });
  const failed = new Promise<void>((resolve) => shell.app.onGpuFailed(resolve));
  const processes = await shell.app.browserProcesses();
  process.kill(processes.find(({ type }) => type === 'GPU')!.pid, 'SIGSEGV');
  await failed;
});

it('brings a page back after a crash, and all windows after the end of the browser', async () => {
  const { window, page } = await openWindow('/index.html?crash');
  const crashed = new Promise<void>((resolve) => window.page.onCrashed(resolve));
  const session = await page.context().newCDPSession(page);
  session.send('Page.crash').catch(() => {});
  await crashed;
  await eventually(() => window.page.isLoading).toBe(false);
  expect(await window.page.evaluate('document.title')).toBe('Page');

  // The browser ends again when it has brought back only the first window.
  await openWindow('/other.html?second');
  const endBrowser = async (): Promise<void> => {
    const processes = await shell.app.browserProcesses();
    process.kill(processes.find(({ type }) => type === 'browser')!.pid, 'SIGKILL');
  };
  const stop = window.page.onNavigated(() => {
    stop();
    void endBrowser();
  });
  let losses = 0;
  shell.app.onBrowserLost(() => losses++);
  const back = new Promise<void>((resolve) =>
    shell.app.onBrowserBack(() => losses === 2 && resolve()),
  );
  await endBrowser();
  await back;
  driver = await connectDriver();
  const addresses = shell.windows.all().map(({ page: { address } }) => address);
  expect(addresses).toEqual(['/index.html?crash', '/other.html?second']);
  await eventually(() => window.page.isLoading).toBe(false);
  expect(await window.page.evaluate('location.href')).toBe('http://app.localhost/index.html?crash');
}, 60_000);

it('ends a browser that is still starting when the application quits', async () => {
  const starting = createTestShell('headless', {});
  const started = starting.shell.app.start();
  await starting.stop();
  await started;
  expect(await starting.shell.app.browserProcesses()).toEqual([]);
});

it('lets the person choose files and answer questions', async () => {
  const folder = path.join(test.dataDirectory, 'pages');
  const { window, page } = await openWindow('/index.html?dialogs');
  const { dialogs } = shell;

  const answer = dialogs.message(window, { text: 'Go on?', buttons: ['Yes', 'No'] });
  await page.getByRole('button', { name: 'No' }).click();
  expect(await answer).toBe(1);

  const text = 'Let the application in?';
  const buttons = ['Allow', 'Cancel'];
  const request = dialogs.message(window, { text, buttons, isUnexpected: true });
  await page.getByRole('button', { name: 'Allow' }).waitFor();
  // The user was writing something else.
  await page.keyboard.type('to us \n');
  await page.getByRole('button', { name: 'Cancel' }).click();
  expect(await request).toBe(1);

  const filters = [{ name: 'Pages', extensions: ['html'] }];
  const files = dialogs.open(window, { kind: 'file', many: true, start: folder, filters });
  await page.getByRole('option', { name: 'index.html' }).click();
  await page.getByRole('option', { name: 'other.html' }).click({ modifiers: ['Control'] });
  await page.getByRole('button', { name: 'Open' }).click();
  expect(await files).toEqual([path.join(folder, 'index.html'), path.join(folder, 'other.html')]);

  const chosen = dialogs.open(window, { kind: 'folder', start: folder });
  await page.getByRole('button', { name: 'New folder' }).click();
  await page.getByRole('textbox', { name: 'New folder' }).waitFor();
  await page.keyboard.type('Reports\n');
  await eventually(() => page.getByRole('textbox', { name: 'Path' }).inputValue()).toContain(
    'Reports',
  );
  await page.getByRole('button', { name: 'Choose', exact: true }).click();
  expect(await chosen).toEqual([path.join(folder, 'Reports')]);

  writeFileSync(path.join(folder, '.hidden.html'), '');
  const saved = dialogs.save(window, { name: '.hidden', start: folder, filters });
  await page.getByRole('option', { name: 'index.html' }).waitFor();
  await page.getByRole('textbox', { name: 'Name' }).press('Enter');
  await page.getByText('“.hidden.html” already exists. Do you want to replace it?').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.type('-new.HTML\n');
  expect(await saved).toBe(path.join(folder, '.hidden-new.HTML'));

  const next = dialogs.save(window, { name: 'next.html', start: path.join(folder, 'Reports') });
  await eventually(() => page.getByRole('textbox', { name: 'Path' }).inputValue()).toBe(folder);
  await page.keyboard.press('Escape');
  expect(await next).toBeNull();

  const gone = path.join(folder, 'gone/deeper');
  const cancelled = dialogs.open(window, { kind: 'file', start: gone });
  await eventually(() => page.getByRole('textbox', { name: 'Path' }).inputValue()).toBe(folder);
  await page.keyboard.press('Escape');
  expect(await cancelled).toEqual([]);
});

it('reaches the clipboard, the files of the person and the world outside', async () => {
  const { window, page } = await openWindow('/index.html?desktop');
  await shell.clipboard.write({ text: 'Hello', html: '<b>Hello</b>' });
  expect(await shell.clipboard.read()).toEqual({ text: 'Hello', html: '<b>Hello</b>' });

  const file = path.join(test.dataDirectory, 'plan.txt');
  writeFileSync(file, 'Plan');
  const session = await page.context().newCDPSession(page);
  const { result } = await session.send('Runtime.evaluate', {
    expression: `document.querySelector('input')`,
  });
  await session.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId });
  expect(await window.page.evaluate(`shell.pathOf(document.querySelector('input').files[0])`)).toBe(
    file,
  );

  // An external link opens a separate window and leaves ours in place.
  const server = createServer((_request, response) => response.end('Outside')).listen(
    0,
    '127.0.0.1',
  );
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const outside = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  await page.evaluate(`document.querySelector('p').innerHTML = '<a href="${outside}">Out</a>'`);
  await page.getByRole('link').click();
  const urls = (): string[] =>
    driver.contexts().flatMap((context) => context.pages().map((other) => other.url()));
  await eventually(urls).toContain(outside);
  expect(page.url()).toContain('?desktop');
  await expect(shell.app.openExternal('file:///etc/passwd')).rejects.toThrow('ADDRESS_REFUSED');
  for (const refused of [
    'file:///etc/passwd',
    'https://a.example/',
    'javascript:1',
    '--help',
    'C:',
  ])
    await expect(shell.app.openApplicationLink(refused)).rejects.toThrow('ADDRESS_REFUSED');
});
