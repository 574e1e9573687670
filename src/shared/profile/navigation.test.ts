import { expect, test } from 'vitest';
import { deriveNavigationEmbeddedAppId, resolveProfileSystemViewTarget } from './navigation.ts';

test.each([
  ['abc', 'nav-abc-1a47e9'],
  ['Sales Dashboard', 'nav-sales-dashboard-7305c5'],
  ['销售', /^nav-[0-9a-f]{6}$/],
])('%s gets a readable id', (id, expected) => {
  expect(deriveNavigationEmbeddedAppId(id)).toMatch(expected);
});

test('a market view leads to the first entry that exists and opens inside the window', () => {
  const item = (id: string, url: string, openMode: 'embedded' | 'new-tab') => ({
    kind: 'item' as const,
    id,
    name: id,
    icon: 'x',
    url,
    openMode,
    embeddedApp: undefined,
  });
  const children = [
    item('abc', 'https://a.example/skills', 'embedded'),
    item('tab', 'https://b.example', 'new-tab'),
  ];
  const navigation = {
    items: [{ kind: 'group' as const, id: 'g', name: 'g', icon: 'x', children }],
  };
  const target = (skills: string | string[] | null, changes: object = {}) =>
    resolveProfileSystemViewTarget({
      enabled: true,
      view: 'skills',
      overrides: { skills },
      navigation,
      ...changes,
    });

  const found = { kind: 'embedded-app', embeddedAppId: 'nav-abc-1a47e9' };
  expect(target(['gone', 'https://a.example/skills/#top'])).toEqual(found);
  expect(target('abc')).toEqual(found);
  expect(target('tab')).toEqual({ kind: 'unavailable', reason: 'node-not-embedded' });
  expect(target('https://a.example/skills?b')).toEqual({
    kind: 'unavailable',
    reason: 'node-missing',
  });
  expect(target('abc', { navigation: undefined })).toMatchObject({ reason: 'navigation-missing' });
  expect(target(' ')).toEqual({ kind: 'native', view: 'skills' });
  expect(target('abc', { enabled: false })).toEqual({ kind: 'native', view: 'skills' });
});
