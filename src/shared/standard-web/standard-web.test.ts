import { expect, test } from 'vitest';
import { StandardAppMatcher } from './app-matcher.ts';
import { createStandardWebAppCatalog, validateStandardWebLinkRules } from './link-rules.ts';
import { parseOrigin } from './origin.ts';
import { admitStandardWebUi } from './ui-configuration.ts';
import { compileUrlPattern, extractResourceId, patternsOverlap } from './url-pattern.ts';
import { stripStandardWebZrvTicket } from './zrv-ticket.ts';

const local = 'http://localhost:4173';

test.each([
  ['https://a.example', true],
  ['https://a.example:8443', true],
  ['https://*.a.example', true],
  [local, true],
  ['http://localhost:9', false],
  ['https://a.example/', false],
  ['https://A.example', false],
  ['HTTPS://a.example', false],
  ['https://a.example:443', false],
  ['https://user@a.example', false],
  ['https://*.example', false],
  ['https://a.*.example', false],
  ['https://*a.example.com', false],
  ['https://*.*.a.example', false],
  ['https://a;b.example', false],
  ['a.example', false],
])('the origin %s is accepted: %s', (origin, isAccepted) => {
  const refusal = 'Standard App origins must be exact or single-subdomain HTTPS origins';
  expect(resultOf(() => parseOrigin(origin, [local]).origin)).toBe(isAccepted ? origin : refusal);
});

function resultOf(run: () => unknown): unknown {
  try {
    return run();
  } catch (error) {
    return (error as Error).message;
  }
}

test.each([
  ['/**', '/x/y', true],
  ['/x/:id', '/x/', false],
  ['/x/:id', '/x/y', true],
  ['/x/:id', '/:name/y', true],
  ['/x', '/x/y', false],
  ['/x/**', '/x', true],
  ['/x/**', '/y/z', false],
])('the patterns %s and %s overlap: %s', (a, b, overlaps) => {
  const [one, other] = [a, b].map((path) => compileUrlPattern(`https://a.example.com${path}`));
  expect(patternsOverlap(one!, other!)).toBe(overlaps);
  expect(patternsOverlap(other!, one!)).toBe(overlaps);
  const wildcard = compileUrlPattern(`https://*.example.com${a}`);
  expect(patternsOverlap(wildcard, other!)).toBe(overlaps);
  const elsewhere = compileUrlPattern(`https://*.a.example.com${a}`);
  expect(patternsOverlap(elsewhere, other!)).toBe(false);
});

test.each([
  ['/n/%E6%BD%AE', ['/n/:id'], '潮'],
  [`/n/${'a'.repeat(1024)}`, ['/n/:id'], 'a'.repeat(1024)],
  [`/n/${'a'.repeat(1025)}`, ['/n/:id'], undefined],
  [`/n/${'%E6%BD%AE'.repeat(342)}`, ['/n/:id'], undefined],
  ['/n/a%2Fb', ['/n/:id'], undefined],
  ['/n/a%20b', ['/n/:id'], undefined],
  ['/n/%', ['/n/:id'], undefined],
  ['/n/x', ['/n/:id', '/:id/x'], undefined],
  ['/n/x', ['/n/:id', '/n/**'], undefined],
  ['/n/x', ['/n/:id', '/other/:id'], 'x'],
  ['/other', ['/n/:id'], undefined],
])('the path %s has a safe resource id (%j)', (path, patterns, id) => {
  const compiled = patterns.map((pattern) => compileUrlPattern(`https://a.example${pattern}`));
  expect(extractResourceId(new URL(`https://a.example${path}`), compiled, 'id')).toBe(id);
});

test('link rules become the catalogue of business apps', () => {
  const rules = validateStandardWebLinkRules({
    rules: [
      { business: 'unknown', domains: 'anything' },
      { business: 'felto', domains: ['*.Felto.example', '*.felto.example'] },
      { business: 'tamblo', domains: ['docs.example'] },
    ],
  });
  const manifests = createStandardWebAppCatalog(rules).map(({ manifest }) => manifest);
  expect(manifests).toMatchObject([
    { appId: 'business-velkra', urlPatterns: ['https://docs.example/i/nodes/:id'] },
    { appId: 'business-felto', urlPatterns: ['https://*.felto.example/**'] },
  ]);
  const matcher = new StandardAppMatcher(
    manifests,
    manifests.map(({ appId }) => appId),
  );
  expect(matcher.matchUrl('https://docs.example/i/nodes/7?x=1')).toMatchObject({ resourceId: '7' });
  expect(matcher.matchUrl('https://a.felto.example/')).toMatchObject({ appId: 'business-felto' });
  expect(matcher.matchUrl('https://a.b.felto.example/')).toEqual({ type: 'unmatched' });
  const [, felto] = manifests;
  const rival = { ...felto!, appId: 'rival' };
  expect(() => new StandardAppMatcher([felto!, rival], ['business-felto', 'rival'])).toThrow(
    'overlap',
  );
});

test.each<[unknown, string]>([
  [[], 'Invalid business link rules'],
  [{ rules: [{ business: ' ' }] }, 'Invalid business link rule'],
  [{ rules: [{ business: 'felto' }] }, 'Duplicate or invalid business link rule'],
  [
    {
      rules: [
        { business: 'felto', domains: [] },
        { business: 'felto', domains: [] },
      ],
    },
    'Duplicate or invalid business link rule',
  ],
  ...[' a.example', 'example', 'https://a.example', '*.*.a.example', ''].map(
    (domain): [unknown, string] => [
      { rules: [{ business: 'felto', domains: [domain] }] },
      'Invalid business domain',
    ],
  ),
])('the link rules %j are refused', (document, message) => {
  expect(() => validateStandardWebLinkRules(document)).toThrow(message);
});

test.each<[unknown, string]>([
  [null, 'Unsupported Standard Web UI configuration'],
  [{ other: 1 }, 'Unsupported Standard Web UI configuration'],
  [{ permissions: [] }, 'Invalid Standard Web UI permissions'],
  [{ permissions: { usb: {} } }, 'Unsupported Standard Web UI permission'],
  [{ permissions: { camera: { always: true } } }, 'Unsupported Standard Web UI permission'],
])('the UI configuration %j is refused', (config, message) => {
  expect(() => admitStandardWebUi(config)).toThrow(message);
  expect(admitStandardWebUi({ permissions: { camera: {} } })).toEqual({
    permissions: { camera: {} },
  });
});

test.each([
  ['https://www.felto.test/a?SSO_TICKET=1&x=1#b', 'https://www.felto.test/a?x=1#b'],
  ['https://www.felto.test/a?sso%5Fticket=1', 'https://www.felto.test/a'],
  ['https://www.felto.test?x=%7e', 'https://www.felto.test?x=%7e'],
  ['https://a.example?sso_ticket=1', 'https://a.example?sso_ticket=1'],
  ['no address', 'no address'],
])('%s is %s without its ticket', (url, stripped) => {
  expect(stripStandardWebZrvTicket(url)).toBe(stripped);
});
