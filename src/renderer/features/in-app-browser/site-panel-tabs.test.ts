import { expect, test } from 'vitest';
import type { PanelTab } from '#renderer/platform/workbench/panel/panel-types.ts';
import type { InAppBrowserTabSnapshot } from '#shared/in-app-browser/records.ts';
import { comparePanel, toPanelTab } from './site-panel-tabs.ts';
import { completeTypedAddress } from './typed-address.ts';

const page = (tabId: string, title = tabId) =>
  ({ tabId, title, url: 'https://a.example/', faviconUrl: null }) as InAppBrowserTabSnapshot;
const tab = (id: string, title = id, subChatId = 'chat'): PanelTab => ({
  ...toPanelTab(page(id, title), subChatId),
});

const ids = (tabs: readonly ({ id: string } | { tabId: string })[]) =>
  tabs.map((item) => ('id' in item ? item.id : item.tabId));

test.each<[string, PanelTab[], string[], string[] | undefined, object]>([
  ['a page opens another one', [tab('a')], ['a', 'new'], ['a'], { show: 'new' }],
  ['pages return after a start', [], ['a', 'new'], undefined, { put: ['a', 'new'] }],
  ['the user closes a tab', [tab('a')], ['a', 'new'], ['a', 'new'], { closePages: ['new'] }],
  ['a page closes itself', [tab('a'), tab('b')], ['a'], ['a', 'b'], { remove: ['b'] }],
  ['a page gets its title', [tab('a', 'old')], ['a'], ['a'], { put: ['a'] }],
  ['nothing has changed', [tab('a')], ['a'], ['a'], {}],
  [
    'other tabs stay',
    [{ kind: 'file', id: 'x' }, { kind: 'site', id: '' }, tab('b', 'b', 'other')],
    [],
    [],
    {},
  ],
])('%s', (_name, tabs, pages, known, expected) => {
  const session = { tabs: pages.map((id) => page(id)), activeTabId: pages.at(-1) ?? null };
  const { put, show, remove, closePages } = comparePanel(
    tabs,
    session,
    'chat',
    known && new Set(known),
  );
  expect({
    put: ids(put),
    show: show?.id,
    remove: ids(remove),
    closePages: ids(closePages),
  }).toEqual({ put: [], show: undefined, remove: [], closePages: [], ...expected });
});

test.each([
  [' localhost:3000/a ', 'http://localhost:3000/a'],
  ['127.0.0.1:80', 'http://127.0.0.1:80'],
  ['party.localhost:3000', 'http://party.localhost:3000'],
  ['a.example:8080', 'https://a.example:8080'],
  ['a.example', 'a.example'],
  ['localhost.example', 'localhost.example'],
  ['mailto:a@b.example', 'mailto:a@b.example'],
])('"%s" is typed for %s', (typed, address) => {
  expect(completeTypedAddress(typed)).toBe(address);
});
