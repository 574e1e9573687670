import { expect, test } from 'vitest';
import type { PanelTab } from '../workbench/panel/panel-types.ts';
import { bindViewTitle, deriveDocumentPresentation, iconOfViewTab } from './view-title.ts';

const png = 'data:image/PNG;base64,AA==';
const rules = { appOrigin: 'nkapp://list', theme: 'dark', allowedOrigins: ['http://a.example'] };

test.each([
  [
    [{ src: png }, { src: 'https://a.example/dark.png', theme: 'dark' }],
    'https://a.example/dark.png',
  ],
  [[{ src: 'https://user@a.example/x.png' }, { src: 'nkapp://other/x.png' }, { src: png }], png],
  [[{ src: 'nkapp://list/icon.svg' }], 'nkapp://list/icon.svg'],
  [[{ src: 'http://b.example/x' }, { src: 'http://a.example/x' }], 'http://a.example/x'],
  [[{ src: 'data:text/html,x' }, { src: png, theme: 'light' }, { src: 'no address' }], undefined],
  [[...Array.from({ length: 16 }, () => ({ src: 'file:///x' })), { src: png }], undefined],
])('of the icons %j, the tab shows %s', (icons, expected) => {
  const { title, faviconUrl } = deriveDocumentPresentation(
    { title: ` \u0007${'x'.repeat(300)}`, icons },
    rules,
  );
  expect([title.length, faviconUrl]).toEqual([256, expected]);
});

test('a tab gets its own title back, unless somebody has changed it meanwhile', () => {
  let tab: PanelTab | undefined = {
    kind: 'app-view',
    id: 'a',
    title: 'List',
    data: { appId: 'a' },
  };
  const panel = { find: () => tab, put: (next: PanelTab) => void (tab = next) };
  const target = { layoutScopeId: 'chat', tab };
  const first = bindViewTitle(panel, target);
  first.publish({ title: 'March.csv', faviconUrl: png });
  expect(tab).toMatchObject({ title: 'March.csv', data: { appId: 'a' } });
  expect(iconOfViewTab(tab)).toBe(png);
  first.publish({ title: '' });
  expect([tab.title, iconOfViewTab(tab)]).toEqual(['List', undefined]);
  first.publish({ title: 'April.csv' });
  const second = bindViewTitle(panel, target);
  expect(tab.title).toBe('List');
  first.publish({ title: 'Late' });
  first.dispose();
  expect(tab.title).toBe('List');
  second.publish({ title: 'May.csv' });
  tab = { ...tab, title: 'Mine' };
  second.dispose();
  expect(tab.title).toBe('Mine');
});
