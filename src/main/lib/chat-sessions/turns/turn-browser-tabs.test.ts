import { expect, it } from 'vitest';
import { TurnBrowserTabs } from './turn-browser-tabs.ts';

it('reads a tab at the site for which it was last selected', () => {
  const tabs = new TurnBrowserTabs();
  for (const origin of ['https://one.example', 'https://two.example']) {
    const data = [{ browserClientId: 'browser', tabId: 4, title: 'Page', origin }];
    tabs.appendDispatchedBrowserTabs([{ type: 'browser-tab-selection', data }]);
  }
  expect(tabs.bind({ tabId: 4 }, 'read_page')).toEqual({
    tabId: 4,
    expectedBrowserClientId: 'browser',
    expectedOrigin: 'https://two.example',
  });
});
