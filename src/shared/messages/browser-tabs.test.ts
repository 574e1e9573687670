import { expect, test } from 'vitest';
import {
  bindSelectedBrowserTab,
  BROWSER_TAB_SELECTION_PART,
  decodeBrowserTabLabel,
  MAX_BROWSER_TABS,
  parseBrowserTabMentions,
  type SelectedBrowserTab,
  selectedTabsFromMessageParts,
  encodeBrowserTabLabel,
} from './browser-tabs.ts';
import { userMessagePartsSchema } from './user-message-parts.ts';

const origin = 'https://example.com';
const tab: SelectedBrowserTab = { browserClientId: 'work', tabId: 7, title: 'Home', origin };

test('the selected tabs are read whole or not at all', () => {
  const select = (data: unknown) =>
    selectedTabsFromMessageParts([{ type: BROWSER_TAB_SELECTION_PART, data }]);
  expect(select([tab, { ...tab, tabId: -1 }, { ...tab, browserClientId: '' }])).toEqual([tab]);
  expect(select(Array(MAX_BROWSER_TABS).fill(tab))).toHaveLength(MAX_BROWSER_TABS);
  expect(select(Array(MAX_BROWSER_TABS + 1).fill(tab))).toEqual([]);
  expect(select('all')).toEqual([]);
});

test('a tool works in the browser and on the site that the user has selected', () => {
  const bind = (tabs: SelectedBrowserTab[], toolName = 'click', target = {}) =>
    bindSelectedBrowserTab(tabs, { tabId: 7, ...target }, toolName);
  const atHome = { ...tab, browserClientId: 'home' };
  expect(bind([{ ...tab, tabId: 8 }])).toEqual({ tabId: 7 });
  expect(bind([tab])).toEqual({ tabId: 7, expectedBrowserClientId: 'work' });
  expect(() => bind([tab, atHome])).toThrow('Choose the browser');
  expect(() => bind([tab], 'click', { expectedBrowserClientId: 'home' })).toThrow('Choose');
  expect(bind([tab, atHome], 'read_page', { expectedBrowserClientId: 'home' })).toEqual({
    tabId: 7,
    expectedBrowserClientId: 'home',
    expectedOrigin: origin,
  });
  for (const unverified of [undefined, `${origin}/path`, 'file-sha256-1']) {
    expect(() => bind([{ ...tab, origin: unverified }], 'find')).toThrow('Reselect the page');
    expect(bind([{ ...tab, origin: unverified }])).toMatchObject({ tabId: 7 });
  }
  const file = `file-sha256-${'0'.repeat(64)}`;
  expect(bind([{ ...tab, origin: file, localFile: true }], 'find').expectedOrigin).toBe(file);
});

test.each([
  ['100%25%20done', { title: '100% done' }],
  ['100% done', { title: '100% done' }],
  ['', { title: 'Tab' }],
  ['@https%3A%2F%2Fexample.com%2Fx:Home', { title: 'Home', origin }],
  ['@https%3A%2F%2F%zz:Home%20page', { title: 'Home%20page' }],
  ['@file:', { title: 'Tab', localFile: true }],
])('the label %j', (label, tabFacts) => {
  expect(decodeBrowserTabLabel(label, 'Tab')).toEqual(tabFacts);
});

test('a tab that is mentioned again counts once, with its site', () => {
  const mention = (id: string, label: string) => `@[browser-tab:work:${id}:${label}]`;
  const text = [
    mention('7', 'Home'),
    mention('8', 'Mail'),
    mention('7', '@https%3A%2F%2Fexample.com:Home'),
    mention('7', 'Start'),
    mention('9'.repeat(20), 'Far'),
  ].join(' ');
  expect(parseBrowserTabMentions(text)).toEqual([
    tab,
    { browserClientId: 'work', tabId: 8, title: 'Mail' },
  ]);
});

test('accepts selected tabs in a message and keeps their labels through a token', () => {
  const label = { title: 'Q3: [draft]', origin: 'https://example.com' };
  const tab = { browserClientId: 'one', tabId: 4, ...label };
  const parts = userMessagePartsSchema.parse([{ type: 'browser-tab-selection', data: [tab] }]);
  expect(selectedTabsFromMessageParts(parts)).toEqual([tab]);
  expect(decodeBrowserTabLabel(encodeBrowserTabLabel(label), '')).toEqual(label);
});
