import { readFileSync } from 'node:fs';
import { CodedError } from '#shared/errors.ts';
import { eventually } from '#test/eventually.ts';
import { expect, test } from 'vitest';
import { openAddress, transferInAppBrowserSession } from './browser-operations.ts';
import { createTestBrowser, openTab, session, showTab, site } from './test/test-browser.ts';

test('a link opens in a tab whose guest runs in the partition of the identity', async () => {
  const world = createTestBrowser();
  const { tabId, tab, guest } = await showTab(world, 'site.example');
  expect(tab).toMatchObject({ url: site, loadState: 'loaded', title: 'site.example' });
  expect(guest.partition).toMatch(/^persist:site-[\da-f]{64}$/);
  const again = await openAddress(
    world.browser,
    { ...session, url: site, reuse: true },
    world.window,
  );
  expect(again).toMatchObject({ ok: true, tabId, reused: true });

  world.accounts.signIn('other');
  await eventually(() => guest.isClosed).toBe(true);
  expect(world.browser.tabs.all()).toEqual([]);
  expect(world.events.at(-1)).toMatchObject({ type: 'session-released', ...session });
  const other = await showTab(world, site);
  expect(other.guest.partition).not.toBe(guest.partition);
});

test.each<[string, object, { isAllowed: boolean; isFollowed?: boolean }]>([
  ['https://other.example/', {}, { isAllowed: true }],
  ['http://2130706433/', {}, { isAllowed: false }],
  ['mailto:a@b.example', {}, { isAllowed: false, isFollowed: true }],
  ['mailto:a@b.example', { isRedirect: true }, { isAllowed: false }],
  ['mailto:a@b.example', { isRedirect: true, isMainFrame: false }, { isAllowed: false }],
  ['https://frame.example/', { isMainFrame: false }, { isAllowed: true }],
  [`http://document-${'0'.repeat(32)}.localhost/a.html`, {}, { isAllowed: false }],
])('a page goes to %s %j: %j', async (url, details, { isAllowed, isFollowed = false }) => {
  const world = createTestBrowser();
  const { guest } = await showTab(world, site);
  expect(await guest.follow(url, details)).toBe(isAllowed);
  expect(world.links.map((link) => link.url)).toEqual(isFollowed ? [url] : []);
});

test('a tab says that it loads while its guest starts, and stops on request', async () => {
  const world = createTestBrowser();
  const tabId = await openTab(world, site);
  const tab = world.browser.tabs.get(tabId)!;
  const { mounting, navigation } = world.browser;
  const mounted = mounting.mount({ ...session, tabId }, world.window);
  expect(tab).toMatchObject({ loadState: 'loading', webContentsId: null });
  await navigation.command({ ...session, tabId, command: 'stop' }, world.window);
  await mounted;
  const guest = world.guests.of(tabId);
  expect([tab.loadState, tab.pendingUrl, guest.loads]).toEqual(['idle', site, []]);
  await navigation.command({ ...session, tabId, command: 'reload' }, world.window);
  expect(tab).toMatchObject({ loadState: 'loaded', url: site });
});

test('a tab follows the loads of its page', async () => {
  const world = createTestBrowser();
  const { tab, guest } = await showTab(world, site);
  guest.isSlow = true;
  await guest.follow('https://slow.example/');
  expect(tab).toMatchObject({
    loadState: 'loading',
    pendingUrl: 'https://slow.example/',
    url: site,
  });
  guest.events.failed.emit({ url: '', errorCode: -3, errorDescription: 'ERR_ABORTED' });
  expect(tab.loadState).toBe('loading');
  guest.events.leaveAnswered.emit({ hasLeft: false });
  expect(tab).toMatchObject({ loadState: 'loaded', pendingUrl: null });

  await guest.follow('https://gone.example/');
  const failure = { errorCode: -105, errorDescription: 'ERR_NAME_NOT_RESOLVED' };
  guest.events.failed.emit({ url: 'https://gone.example/', ...failure });
  guest.events.loaded.emit();
  expect(tab).toMatchObject({ loadState: 'failed', url: 'https://gone.example/', ...failure });

  guest.events.crashed.emit();
  expect(tab.loadState).toBe('crashed');
});

test('a typed address replaces the page, and a guest that cannot load it says so', async () => {
  const world = createTestBrowser();
  const { tabId, tab, guest } = await showTab(world, site);
  const navigate = (url: string) =>
    world.browser.navigation.navigate({ ...session, tabId, url }, world.window);
  expect(navigate('file:///etc/passwd')).toMatchObject({ ok: false, code: 'invalid_argument' });
  navigate('typed.example');
  await eventually(() => tab).toMatchObject({ url: 'https://typed.example/', loadState: 'loaded' });
  guest.load = async () => {
    throw new CodedError('GUESTS_UNAVAILABLE');
  };
  navigate(site);
  await eventually(() => tab).toMatchObject({ url: site, loadState: 'failed', pendingUrl: null });
});

test('pages reach a server of this machine only if the user has typed its address', async () => {
  const world = createTestBrowser();
  const { tabId, guest } = await showTab(world, 'http://localhost:3000/');
  expect(guest.loads[0]?.options).toMatchObject({ mayUseLoopback: true });
  await guest.follow('https://hostile.example/');
  const failure = { errorCode: -10, errorDescription: 'ERR_ACCESS_DENIED' };
  guest.events.failed.emit({ url: 'http://localhost:9000/', ...failure });
  const { guestGeneration } = world.browser.tabs.get(tabId)!;
  const report = { ...session, tabId, guestGeneration, webContentsId: guest.id };
  await world.browser.mounting.suspendGuest(report, world.window);
  await world.browser.mounting.mount({ ...session, tabId }, world.window);
  expect(world.guests.of(tabId).loads).toEqual([{ url: 'http://localhost:9000/', options: {} }]);
});

test('closing the active tab activates the one before it, else the next', async () => {
  const world = createTestBrowser();
  const [first, second, third] = [await openTab(world), await openTab(world), await openTab(world)];
  const close = (tabId: string) =>
    world.browser.tabClosing.closeInAppBrowserTab({ ...session, tabId }, world.window);
  world.browser.opening.activate(world.browser.tabs.get(second)!);
  expect(await close(second)).toMatchObject({ snapshot: { activeTabId: first } });
  expect(await close(first)).toMatchObject({ snapshot: { activeTabId: third } });
  expect(await close(third)).toMatchObject({ snapshot: { activeTabId: null, tabs: [] } });
  expect(await close(third)).toMatchObject({ ok: false, code: 'tab_not_found' });
});

test('a tab whose guest does not close stays, also in the restore file', async () => {
  const world = createTestBrowser();
  const { tabId, guest } = await showTab(world, site);
  guest.failsToClose = true;
  const request = { ...session, tabId };
  const result = await world.browser.tabClosing.closeInAppBrowserTab(request, world.window);
  expect(result).toMatchObject({ ok: false, code: 'internal_error' });
  expect(readFileSync(world.file, 'utf8')).toContain(tabId);
});

test('reports about an earlier guest are refused', async () => {
  const world = createTestBrowser();
  const { tabId, tab, guest } = await showTab(world, site);
  const { mounting } = world.browser;
  const report = { ...session, tabId, guestGeneration: 1, webContentsId: guest.id };
  expect(mounting.detachInAppBrowserGuest(report, world.window)).toMatchObject({ ok: true });
  expect(tab.webContentsId).toBe(guest.id);

  await guest.close();
  expect(tab).toMatchObject({ guestGeneration: 2, guestState: 'pending', webContentsId: null });
  const late = mounting.setInAppBrowserGuestPresentation(
    { ...report, presented: true },
    world.window,
  );
  expect(late).toMatchObject({ ok: false, code: 'page_destroyed' });
});

test('a page that is loaded anew shows no guest yet', async () => {
  const world = createTestBrowser();
  const { tabId, tab, guest } = await showTab(world, site);
  const { mounting } = world.browser;
  const report = { ...session, tabId, guestGeneration: 1, webContentsId: guest.id };
  mounting.setInAppBrowserGuestPresentation({ ...report, presented: true }, world.window);
  expect(tab.presented).toBe(true);
  mounting.onHostUnloaded(world.window);
  expect(tab).toMatchObject({ presented: false, webContentsId: guest.id });
});

test('the guests that were out of sight for longest are suspended', async () => {
  const world = createTestBrowser({ residencyLimit: 1 });
  const first = await showTab(world, site);
  expect(world.events.some(({ type }) => type === 'guest-suspend-request')).toBe(false);
  const second = await showTab(world, 'https://second.example/');
  const { tabId, guest } = first;
  const request = world.events.find((event) => event.type === 'guest-suspend-request');
  expect(request?.input).toMatchObject({ tabId, webContentsId: guest.id });
  const { admission, mounting } = world.browser;
  expect(admission.requireGuest({ ...session, tabId }, world.window)).toMatchObject({
    message: 'The guest is being suspended',
  });
  await mounting.suspendGuest(request!.input, world.window);
  expect([guest.isClosed, second.guest.isClosed]).toEqual([true, false]);
  await mounting.mount({ ...session, tabId }, world.window);
  expect(world.guests.of(tabId).address).toBe(site);
});

test('tabs come back after a restart, and a new one does not replace them', async () => {
  const world = createTestBrowser();
  const { tabId } = await showTab(world, site);
  world.browser.sessions.disposeAllInAppBrowserTabs();

  const next = createTestBrowser({ directory: world.directory });
  const added = await openTab(next, 'https://new.example/');
  const query = await next.browser.restore.queryInAppBrowserWhenReady(session, next.window);
  expect(query).toMatchObject({ snapshot: { tabs: [{ tabId, url: site }, { tabId: added }] } });
  next.window.isClosed = true;
  next.browser.sessions.onWindowClosed(next.window);
  expect(JSON.parse(readFileSync(next.file, 'utf8')).sessions[session.subChatId]).toHaveLength(2);
});

test('a task in the trash keeps its tabs, and a deleted one does not', async () => {
  const world = createTestBrowser();
  const { tabId, guest } = await showTab(world, site);
  const { restore, sessions } = world.browser;
  const query = () => restore.queryInAppBrowserWhenReady(session, world.window);
  sessions.releaseSession(session, { keepsTabs: true });
  await eventually(() => guest.isClosed).toBe(true);
  sessions.releaseSession(session, { keepsTabs: true });
  expect(await query()).toMatchObject({ snapshot: { tabs: [{ tabId, url: site }] } });
  sessions.releaseSession(session);
  expect(await query()).toMatchObject({ snapshot: { tabs: [] } });
});

test('another window sees no tab of the session until it is moved there', async () => {
  const world = createTestBrowser();
  const { tabId, guest } = await showTab(world, site);
  const [, other] = world.windows;
  const request = { ...session, tabId };
  const { admission, sessions } = world.browser;
  expect(admission.requireTab(request, other)).toMatchObject({ code: 'session_not_owned' });
  expect(sessions.closeInAppBrowserSession(session, {}, other)).toMatchObject({
    message: 'This browser session belongs to another window',
  });
  expect(await world.browser.restore.queryInAppBrowserSession(session, other!)).toMatchObject({
    code: 'session_not_owned',
  });
  await transferInAppBrowserSession(world.browser, session, 1, other!);
  expect(guest.isClosed).toBe(true);
  expect(admission.requireTab(request, other)).toMatchObject({ ok: true });
});

test('windows that a page opens become tabs, and keep their opener', async () => {
  const world = createTestBrowser();
  const { guest } = await showTab(world, site);
  const request = {
    url: 'https://sign-in.example/',
    referrer: site,
    disposition: 'foreground-tab' as const,
    hasUserGesture: true,
    accept: (options: { host: typeof guest.host; slot: string }) =>
      world.guests.create({ ...options, partition: guest.partition, url: 'about:blank' }),
  };
  guest.events.newWindow.emit({ ...request, hasUserGesture: false });
  guest.events.newWindow.emit(request);
  await eventually(() => world.browser.tabs.all().length).toBe(2);
  const popup = world.browser.tabs.all()[1]!;
  await eventually(() => popup.guestState).toBe('live');
  expect(world.guests.of(popup.tabId).loads).toEqual([]);

  await world.guests.of(popup.tabId).close();
  await eventually(() => world.browser.tabs.get(popup.tabId)).toBeUndefined();

  // The page writes an invoice into this one, with pictures that take a while.
  const accept: typeof request.accept = async (options) =>
    Object.assign(await request.accept(options), { isLoading: true });
  guest.events.newWindow.emit({ ...request, url: 'about:blank', accept });
  await eventually(() => world.browser.tabs.all()[1]?.guestState).toBe('live');
  const written = world.browser.tabs.all()[1]!;
  const writtenGuest = world.guests.of(written.tabId);
  writtenGuest.isLoading = false;
  writtenGuest.events.state.emit();
  expect(written).toMatchObject({ url: '', loadState: 'loaded' });
});

test('a form goes with the window that a page opens', async () => {
  const world = createTestBrowser();
  const { requests } = world.browser;
  const send = (contentType: string) =>
    requests.openInAppBrowserTabFromPage(
      session,
      {
        url: site,
        referrer: 'https://from.example/',
        disposition: 'background-tab',
        postBody: { contentType, boundary: 'x', data: [Buffer.from('a='), Buffer.from('1')] },
      },
      world.window,
      () => true,
    );
  expect(await send('text/plain\r\nX: 1')).toMatchObject({ code: 'invalid_argument' });
  const sent = await send('multipart/form-data');
  const tab = world.browser.tabs.get(sent.ok ? sent.tabId : '')!;
  expect(tab.loadOptions).toEqual({
    referrer: 'https://from.example/',
    headers: { 'Content-Type': 'multipart/form-data; boundary=x' },
    postBody: Buffer.from('a=1'),
  });
});
