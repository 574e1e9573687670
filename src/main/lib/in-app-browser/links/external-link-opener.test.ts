import { expect, test } from 'vitest';
import type { GrowthSource } from '#main/lib/observability/usage/growth-source.ts';
import { errorMessage } from '#shared/errors.ts';
import { type DesktopGrowth, ExternalLinkOpener } from './external-link-opener.ts';
import { type ResolutionContext, resolveExternalUrl } from './resolve-external-url.ts';

const context: ResolutionContext = {
  websiteDomain: 'site.example',
  dovriEmail: 'ann@a.example',
  nuvikWork: {
    publicWebsiteDomain: 'public.example',
    identity: { userId: 'u 1', username: ' Ann ', orgName: 'Lost' },
  },
};
const hint = 'client=devizovev&sourceEmail=YW5uQGEuZXhhbXBsZQ%3D%3D&sourceType=DevizOvev';
const custom = { customDomain: 'Acme.example', resolvedWebsiteDomain: 'acme.example' };

test.each<[string, string, Partial<ResolutionContext>?]>([
  ['HTTPS://Other.example?x=%7e', 'HTTPS://Other.example?x=%7e'],
  ['no address', 'no address'],
  ['https://site.example/a?b=1', `https://site.example/a?b=1&${hint}`],
  ['https://www.site.example/a', 'https://www.site.example/a', { dovriEmail: undefined }],
  ['https://site.example/a', `https://acme.example/a?${hint}`, custom],
  ['https://acme.example/a', `https://acme.example/a?${hint}`, custom],
  [
    'https://public.example/?source_user_id=eve&source_org_id=1',
    'https://public.example/?source_user_id=u+1&source_username=Ann',
  ],
  [
    'https://public.example/?source_user_id=eve',
    'https://public.example/',
    { nuvikWork: { publicWebsiteDomain: 'public.example' } },
  ],
])('%s opens as %s', (link, opened, changes) => {
  expect(resolveExternalUrl(link, { ...context, ...changes })).toBe(opened);
});

const user = {
  id: 'u1',
  name: 'Ann',
  isBiz: true,
  orgId: 'o1',
  orgName: 'Acme',
  orgType: null,
  teamId: 't1',
};
const source = { attributionId: 'a1', trackingParams: {} };
const growth: DesktopGrowth = {
  getGrowthTargetOrigins: (url) => [new URL(url).origin],
  getDesktopGrowthSource: () => source,
  queryDesktopGrowthSource: async () => ({ ...source, trackingParams: { utm_source: 'fair' } }),
  canAppendDesktopGrowthSource: (url) =>
    url.pathname === '/pricing' && !url.searchParams.has('attribution_id'),
  appendDesktopGrowthSource(url, origins, { attributionId, trackingParams }: GrowthSource) {
    if (!growth.canAppendDesktopGrowthSource(url, origins)) return false;
    const values = { attribution_id: attributionId, ...trackingParams };
    for (const [name, value] of Object.entries(values)) url.searchParams.set(name, value);
    return true;
  },
};

function createOpener({ isPending = true, hasWebSession = true, deps = {} as object } = {}) {
  const opened: string[] = [];
  const signedIn = { user: { ...user } };
  const opener = new ExternalLinkOpener({
    getAuthManager: () => ({
      getUser: () => signedIn.user,
      getPendingOrgUser: () => (isPending ? signedIn.user : null),
      hasWebIdentitySession: () => hasWebSession,
      getWebIdentityRecoveryStatus: () => (hasWebSession ? 'active' : null),
      getIdentityScopeStatus: () => ({ sessionGeneration: 3, identityVersion: 1 }),
    }),
    publicWebsiteUrl: 'https://public.example',
    getCustomDomain: () => undefined,
    openExternal: async (url) => void opened.push(url),
    growth,
    ...deps,
  });
  return { opener, opened, signedIn };
}

test('a pricing page learns which campaign the user came from', async () => {
  const { opener, opened } = createOpener();
  await opener.openResolvedExternal('https://public.example/pricing');
  await opener.openResolvedExternal('https://public.example/pricing?attribution_id=other');
  await opener.openResolvedExternal('https://other.example');
  expect(opened[0]).toContain('source_org_name=Acme&attribution_id=a1&utm_source=fair');
  expect(opened[1]).not.toContain('a1');
  expect(opened[2]).toBe('https://other.example');
});

test('a link does not open if the user has changed the organisation meanwhile', async () => {
  const { opener, opened, signedIn } = createOpener({
    deps: {
      growth: {
        ...growth,
        queryDesktopGrowthSource: async () => {
          signedIn.user.orgId = 'o2';
          return source;
        },
      },
    },
  });
  await expect(opener.openResolvedExternal('https://public.example/pricing')).rejects.toThrow(
    'external link identity changed while resolving attribution',
  );
  expect(opened).toEqual([]);
});

const target = {
  orgId: 'o1',
  teamId: 't1',
  userId: 'u1',
  sessionGeneration: 3,
  identityVersion: 1,
};

test.each<[Partial<typeof target>, Parameters<typeof createOpener>[0], string | undefined]>([
  [{}, {}, undefined],
  [{ userId: undefined }, { hasWebSession: false }, undefined],
  [{}, { isPending: false }, 'pending organization identity is unavailable'],
  [{ teamId: 't2' }, {}, 'pending organization identity does not match expected target'],
  [{ userId: 'u2' }, {}, 'pending organization identity does not match expected target'],
  [{ userId: undefined }, {}, 'pending account operation is stale'],
  [{ sessionGeneration: 2 }, {}, 'pending account operation is stale'],
])('a pending member %j with %j: %s', async (changes, options, failure) => {
  const { opener, opened } = createOpener(options);
  const expected = { ...target, ...changes };
  const result = await opener
    .openExternalWithPendingOrg('https://a.example', expected)
    .catch(errorMessage);
  expect(result).toBe(failure);
  expect(opened).toHaveLength(failure ? 0 : 1);
});
