import { expect, test } from 'vitest';
import { readStandardWebLocalApps } from './local-apps.ts';
import { StandardWebLinks } from './standard-web-links.ts';

const rules = [
  { business: 'tamblo', domains: ['docs.example'] },
  { business: 'felto', domains: ['*.felto.example'] },
];

test('invalid rules leave the former catalogue, and disabling empties it', () => {
  const links = new StandardWebLinks();
  let changes = 0;
  links.onChanged(() => (changes += 1));
  links.replaceStandardWebLinkRules(rules);
  expect(() => links.replaceStandardWebLinkRules([{ business: 'felto' }])).toThrow(
    'Duplicate or invalid business link rule',
  );
  expect(links.standardWebAppCatalog).toHaveLength(2);
  expect(links.developmentMatcher.matchUrl('http://localhost:4173/a').type).toBe('matched');
  expect(links.productMatcher.matchUrl('http://localhost:4173/a').type).toBe('unmatched');
  links.replaceStandardWebLinkRules(rules, false);
  expect(links.matchStandardWebBusinessUrl('https://docs.example/i/nodes/1').type).toBe(
    'unmatched',
  );
  expect(changes).toBe(2);
});

test.each([
  ['https://docs.example/i/nodes/1', 'registered', { appId: 'business-velkra' }],
  [
    'https://docs.example/document/view?id=1',
    'login-only',
    { appId: 'business-velkra', loginOnly: true },
  ],
  ['https://docs.example/document/view/', undefined, undefined],
  ['https://docs.example/document/view?a b', undefined, undefined],
  ['https://a.felto.example/document/view', undefined, { appId: 'business-felto' }],
  ['https://other.example/document/view', undefined, undefined],
  ['no address', undefined, undefined],
])('%s is a document of kind %s', (url, kind, preview) => {
  const links = new StandardWebLinks();
  links.replaceStandardWebLinkRules(rules);
  expect(links.classifyTambloDocumentLoginUrl(url).kind).toBe(kind);
  const { manifest, ...found } = links.matchSpaceWebPreviewUrl(url, true) ?? {};
  expect(found).toEqual(preview ?? {});
  expect(manifest?.appId).toBe(preview?.appId);
  expect(links.matchSpaceWebPreviewUrl(url, false)).toBeUndefined();
});

const app = {
  appId: 'mine',
  allowedOrigins: ['http://localhost:3000'],
  urlPatterns: ['http://localhost:3000/**'],
};
const file = (length?: number) => (): Uint8Array =>
  Buffer.from(JSON.stringify({ apps: [app] }).padEnd(length ?? 0));
const argument = '--standard-web-app-config=/apps.json';

test('a developer can name apps of this machine', () => {
  const apps = readStandardWebLocalApps(['app', argument], file(65_536));
  expect(apps.origins).toEqual(['http://localhost:3000']);
  const links = new StandardWebLinks();
  links.replaceStandardWebLinkRules([], true, apps.manifests);
  expect(links.productMatcher.matchUrl('http://localhost:3000/x').type).toBe('matched');
  expect(links.developmentMatcher.matchUrl('http://localhost:4173/').type).toBe('unmatched');
  expect(readStandardWebLocalApps(['app'], file()).registrations).toEqual([]);
});

test.each<[string[], () => Uint8Array, string]>([
  [[argument, argument], file(), 'Select exactly one local H5 configuration'],
  [['--standard-web-app-config=apps.json'], file(), 'requires an absolute file path'],
  [[argument], file(65_537), 'Local H5 configuration exceeds 64 KiB'],
  [[argument], () => Buffer.from('潮'.repeat(21_846)), 'exceeds 64 KiB'],
  [
    [argument],
    () => Buffer.from(JSON.stringify({ apps: [{ ...app, allowedOrigins: ['http://a.example'] }] })),
    'HTTPS origins',
  ],
])('%j is refused', (argv, readFile, message) => {
  expect(() => readStandardWebLocalApps(argv, readFile)).toThrow(message);
});
