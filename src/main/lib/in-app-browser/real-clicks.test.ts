import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { GuestPage } from '#platform/shell/guests/guest-page.ts';
import { TestGuests } from '#platform/shell/guests/test/guest-browser-test.ts';
import { eventually } from '#test/eventually.ts';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openAddress } from './browser-operations.ts';
import { createTestBrowser, fakeWindow, session } from './test/test-browser.ts';

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

const at = (top: number) =>
  `style="position:absolute;left:10px;width:200px;height:20px;top:${top}px"`;
const pages: Record<string, string | undefined> = {
  '/': `<title>Home</title>
    <form method="post" action="/order"><input type="hidden" name="item" value="7">
      <button ${at(10)}>Order</button></form>
    <a href="/statement" target="_blank" ${at(40)}>Statement</a>
    <form method="post" action="/statement" target="_blank">
      <input type="hidden" name="month" value="May"><button ${at(70)}>Export</button></form>
    <button ${at(100)} onclick="showInvoice()">Invoice</button>
    <script>function showInvoice() {
      open(URL.createObjectURL(new Blob(['<title>Invoice</title>'], { type: 'text/html' })));
    }</script>`,
  '/order': '<title>Thank you</title>',
  '/form': `<title>Form</title><textarea ${at(10)}></textarea>
    <script>document.querySelector('textarea').dispatchEvent(new Event('input'))</script>`,
  '/upload': `<title>Upload</title><button ${at(10)}>Start</button>
    <script>addEventListener('beforeunload', (event) => event.preventDefault())</script>`,
};

let real: TestGuests;
beforeAll(() => {
  real = new TestGuests();
});
afterAll(() => real.stop());

/** Opens a browser whose requests and tabs the user drives, as a window's page does. */
async function createWorld(residencyLimit?: number) {
  const window = Object.assign(fakeWindow(1), { page: real.host }) as unknown as ShellWindow;
  const findWindow = () => window;
  const world = createTestBrowser({ guests: real.guests, findWindow, residencyLimit });
  const { browser, directory } = world;
  browser.events.subscribe((event) => {
    if (event.type !== 'guest-suspend-request') return;
    void browser.mounting.suspendGuest(event.input, window);
  });
  const requests: string[] = [];
  const partition = await real.guests.session(browser.identity.profile.partition);
  partition.serve('site.localhost', async (request) => {
    const { pathname } = new URL(request.url);
    const isFile = pathname === '/statement';
    if (isFile || pathname === '/order') {
      requests.push(`${request.method} ${pathname} ${await request.text()}`.trim());
    }
    const headers = { 'content-type': 'text/html', 'cache-control': 'no-store' };
    const disposition = isFile && { 'content-disposition': 'attachment; filename=a.pdf' };
    const status = isFile || pages[pathname] ? 200 : 404;
    return new Response(pages[pathname] ?? '', { status, headers: { ...headers, ...disposition } });
  });
  const show = async (address: string) => {
    const url = `http://site.localhost${address}`;
    const opened = await openAddress(browser, { ...session, url }, window);
    if (!opened.ok) throw new Error(opened.message);
    const request = { ...session, tabId: opened.tabId };
    expect(await browser.mounting.mount(request, window)).toMatchObject({ ok: true });
    const tab = browser.tabs.get(opened.tabId)!;
    const guest = browser.tabs.guestOf(tab) as GuestPage;
    const view = real.show(opened.tabId);
    const present = (presented: boolean) => {
      const { guestGeneration } = tab;
      const report = { ...request, guestGeneration, webContentsId: guest.id, presented };
      browser.mounting.setInAppBrowserGuestPresentation(report, window);
    };
    present(true);
    await eventually(() => tab.loadState).toBe('loaded');
    const drawings = 'performance.getEntriesByName("first-contentful-paint").length';
    if (pages[address]?.includes('<button'))
      await eventually(() => guest.evaluate(drawings)).toBe(1);
    const leave = () => {
      view.hide();
      present(false);
    };
    const command = (name: 'reload' | 'recover') =>
      browser.navigation.command({ ...request, command: name }, window);
    return { tab, guest, view, leave, command };
  };
  const listDownloads = () => {
    const folder = path.join(directory, 'Downloads');
    return existsSync(folder) ? readdirSync(folder) : [];
  };
  const titles = () => browser.tabs.all().map(({ title }) => title);
  return { browser, requests, show, listDownloads, titles };
}

test('a form is sent again only if the user agrees', async () => {
  const { requests, show } = await createWorld();
  const { tab, guest, view, command } = await show('/');
  view.click(20, 20);
  await eventually(() => tab).toMatchObject({ title: 'Thank you', loadState: 'loaded' });
  const order = 'POST /order item=7';

  for (const isAccepted of [false, true]) {
    const reloaded = command('reload');
    await eventually(() => view.state?.question).toMatchObject({ kind: 'resend' });
    expect(requests).toEqual([order]);
    view.send({ type: 'answer', question: view.state!.question!.id, isAccepted });
    await reloaded;
  }
  await eventually(() => requests).toEqual([order, order]);
  await eventually(() => tab.loadState).toBe('loaded');

  guest.target!.send('Page.crash').catch(() => {});
  await eventually(() => tab.loadState).toBe('crashed');
  await command('recover');
  expect(tab.loadState).toBe('crashed');
  expect(requests).toHaveLength(2);
  await guest.close();
});

test('going back to the answer of a form says why it is gone, and sends nothing', async () => {
  const { requests, show } = await createWorld();
  const { tab, guest, view, command } = await show('/');
  view.click(20, 20);
  await eventually(() => tab).toMatchObject({ title: 'Thank you', loadState: 'loaded' });
  await guest.load('http://site.localhost/form');
  await eventually(() => tab).toMatchObject({ title: 'Form', loadState: 'loaded' });
  await guest.back();
  await eventually(() => tab).toMatchObject({
    loadState: 'failed',
    errorDescription: 'ERR_CACHE_MISS',
  });
  const reloaded = command('reload');
  await eventually(() => view.state?.question).toMatchObject({ kind: 'resend' });
  view.send({ type: 'answer', question: view.state!.question!.id, isAccepted: false });
  await reloaded;
  expect(requests).toEqual(['POST /order item=7']);
  await guest.close();
});

test('a page that holds the user’s input or objects to closing stays, and others make room', async () => {
  const { show } = await createWorld(1);
  const form = await show('/form');
  form.view.click(20, 20);
  form.view.send({ type: 'insert', text: 'Two pages about my work' });
  await eventually(() => form.guest.isInUse).toBe(true);
  form.leave();
  const upload = await show('/upload');
  upload.view.click(20, 20);
  await eventually(() => upload.guest.evaluate('navigator.userActivation.hasBeenActive')).toBe(
    true,
  );
  upload.leave();
  const other = await show('/order');
  other.leave();
  await eventually(() => other.guest.isClosed).toBe(true);
  expect([form.guest.isClosed, upload.guest.isClosed]).toEqual([false, false]);
  await Promise.all([form.guest.close(), upload.guest.close()]);
});

test.each([
  ['link', 50, 'GET /statement'],
  ['form', 80, 'POST /statement month=May'],
])('a file is saved if its %s opens a new tab, which closes', async (_name, top, request) => {
  const { requests, show, listDownloads, titles } = await createWorld();
  const { guest, view } = await show('/');
  view.click(20, top);
  await eventually(listDownloads).toEqual(['a.pdf']);
  await eventually(titles).toEqual(['Home']);
  expect(requests).toEqual([request]);
  await guest.close();
});

test('a document that a site has made itself opens in a new tab', async () => {
  const { browser, show, titles } = await createWorld();
  const { guest, view } = await show('/');
  view.click(20, 110);
  await eventually(titles).toEqual(['Home', 'Invoice']);
  // It could not be loaded again from its address.
  expect(browser.tabs.all()[1]).toMatchObject({ url: '', loadState: 'loaded' });
  await guest.close();
});
