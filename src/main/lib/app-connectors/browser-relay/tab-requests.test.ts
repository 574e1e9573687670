import { expect, it } from 'vitest';
import type { BrowserTab } from '#shared/app-connectors/browser-relay.ts';
import { BrowserTabRequests } from './tab-requests.ts';

const tab: BrowserTab = {
  tabId: 1,
  title: 'Plums',
  url: 'https://shop.test/',
  active: true,
  browserClientId: 'c',
  browserDisplayName: 'Chrome',
  browserType: 'chrome',
};

it('gives a tab to the window that opens for it, but not to the next user', () => {
  const requests = new BrowserTabRequests();
  const seen: string[] = [];
  const openWindow = () => requests.onRequested(({ title }) => seen.push(title));
  requests.request(tab);
  openWindow()();
  requests.request({ ...tab, title: 'Pears' });
  requests.forget();
  openWindow();
  expect(seen).toEqual(['Plums']);
});
