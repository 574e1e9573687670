import { expect, test } from 'vitest';
import { createTestBrowser } from '../test/test-browser.ts';
import type { ManagedPagePolicy } from './managed-page.ts';

const policy: ManagedPagePolicy = {
  handlesDownloads: false,
  canNavigate: (url) => new URL(url).host === 'app.example',
  // The ticket signs the user in and must not be shown.
  toPublicUrl: (url) => url.replace(/\?ticket=.*/, ''),
};
const target = {
  url: 'https://app.example/start?ticket=1',
  displayUrl: 'https://app.example/start',
};

async function createManagedPage() {
  const world = createTestBrowser();
  const { scopes, opening, managedPages, tabs, mounting } = world.browser;
  scopes.register('scope', 'document', world.window.id, () => true);
  const session = { subChatId: 'scope' };
  const opened = await opening.createInAppBrowserTab(session, world.window, undefined, {
    managed: policy,
  });
  const tab = tabs.get(opened.ok ? opened.tabId : '')!;
  const state = managedPages.get(tab)!;
  const request = { ...session, tabId: tab.tabId };
  return { ...world, tab, state, request, mount: () => mounting.mount(request, world.window) };
}

test('an address waits for the guest, and its ticket is never shown', async () => {
  const { browser, guests, events, tab, state, mount } = await createManagedPage();
  expect(browser.managedPages.navigateManagedPage(tab, state, target)).toBe(true);
  expect(tab).toMatchObject({ loadState: 'loading', pendingUrl: target.displayUrl });
  await mount();
  const guest = guests.of(tab.tabId);
  expect(guest.loads.map(({ url }) => url)).toEqual([target.url]);
  expect(tab).toMatchObject({ loadState: 'loaded', url: target.displayUrl });
  expect(JSON.stringify(events)).not.toContain('ticket');

  expect(await guest.follow('https://other.example/')).toBe(false);
  expect(await guest.follow('https://app.example/next')).toBe(true);
  guest.events.failed.emit({ url: target.url, errorCode: -7, errorDescription: 'ticket' });
  expect(tab).toMatchObject({ url: target.displayUrl, errorCode: -7, errorDescription: null });
});

test('only the owner of the content closes its pages', async () => {
  const { browser, window, windows, tab, request } = await createManagedPage();
  const { sessions, scopes, navigation, admission } = browser;
  expect(sessions.closeInAppBrowserSession(request, {}, window)).toMatchObject({
    message: 'The browser content owner controls closing this session',
  });
  expect(navigation.navigate({ ...request, url: 'a.example' }, window)).toMatchObject({
    code: 'access_denied',
  });
  expect(admission.checkSessionAccess(request, windows[1])).toMatchObject({
    message: 'Browser content scope is unavailable',
  });
  expect(() => scopes.register('scope', 'other', window.id, () => true)).toThrow('already owned');
  scopes.releaseSource('document', sessions.releaseContentScope);
  expect(browser.tabs.get(tab.tabId)).toBeUndefined();
});
