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

const withMainFrame = (documentId: string) => ({
  _meta: {
    frames: [
      { frameId: 2, status: 'ok', documentId: 'inner' },
      { frameId: 0, status: 'ok', documentId },
    ],
  },
});

it.each([
  [withMainFrame('main-1'), { tabId: 4, documentId: 'main-1' }],
  [withMainFrame('not an id'), { tabId: 4 }],
  [{ ...withMainFrame('main-1'), isError: true }, undefined],
])('records the page behind a tool result (%#)', (result, source) => {
  const tabs = new TurnBrowserTabs();
  tabs.captureBrowserReadPageSource('call', 4, result);
  expect(tabs.getReadPageSource('call')).toEqual(source);
});
