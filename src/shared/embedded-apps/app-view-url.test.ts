import { expect, it } from 'vitest';
import { parseNuvikWorkAppViewUrl } from './app-view-url.ts';

it('reads the address of an app view', () => {
  const url = 'nkapp://Com.Example.App/main/pages/a%20b.html?nk_routeId=r1#top';
  expect(parseNuvikWorkAppViewUrl(url)).toEqual({
    appHost: 'com.example.app',
    viewId: 'main',
    resourcePath: 'pages/a b.html',
    installationRevision: null,
    routeId: 'r1',
  });
});

it.each([
  'nkapp://app/main',
  'nkapp://app/main/',
  'nkapp://app/main/../secret',
  'nkapp://app/main/a%2Fb',
  'nkapp://app/main/a%00',
  'nkapp://-app/main/index.html',
  'https://app/main/index.html',
  'nkapp://app/main/index.html?nk_routeId=1&nk_routeId=2',
])('refuses %s', (url) => {
  expect(parseNuvikWorkAppViewUrl(url)).toBeNull();
});
