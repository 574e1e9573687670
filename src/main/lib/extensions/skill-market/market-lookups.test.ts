import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { fixedToken, NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { silentLogger as log } from '#shared/logger.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { HubMarketReader } from '../skill-hub/hub-market-reader.ts';
import { filterIndustryVisibleSkills } from './industry-visibility.ts';
import { MarketServiceImpl } from './market-service.ts';
import type { MarketSkillRecord } from './market-skill.ts';
import { SkillApiClientImpl } from './skill-api-client.ts';
import { resolveMarketCacheFile, SkillCacheManagerImpl } from './skill-cache.ts';

const skill = (id: string, more: Partial<MarketSkillRecord> = {}): MarketSkillRecord => ({
  id,
  name: id,
  description: '',
  descriptionCn: '',
  version: '1.0.0',
  downloadUrl: '',
  iconUrl: '',
  tags: [],
  ...more,
});

function openMarket(installed: InstalledSkill[] = []) {
  const clock = { now: 1_000_000, appModeId: 'standard' };
  const now = () => clock.now;
  const file = path.join(temporaryDirectory(), 'skills.json');
  const cache = new SkillCacheManagerImpl({
    kind: 'skill',
    getFile: () => file,
    getAppModeId: () => clock.appModeId,
    idOf: ({ id }) => id,
    now,
    log,
  });
  const api = {
    listSkills: vi.fn<SkillApiClientImpl['listSkills']>(async () => ({ skills: [], totalSize: 0 })),
    getSkill: vi.fn<SkillApiClientImpl['getSkill']>(async (id) => skill(id)),
    listCategories: async () => [],
    checkSkillVersions: vi.fn<SkillApiClientImpl['checkSkillVersions']>(async () => ({
      versions: {},
      not_found: [],
    })),
  };
  const listInstalled = async () => installed;
  const market = new MarketServiceImpl({ api, cache, listInstalled, now, log });
  return { clock, cache, api, market };
}

const industry = (code: string, isCurrent = true) => ({
  code,
  isCurrent: () => isCurrent,
  assertCurrent: () => {},
});

test('the cached list belongs to one app mode and expires', async () => {
  const { clock, cache } = openMarket();
  expect(await cache.getCachedList()).toBeNull();
  await cache.setCachedList([skill('a')]);
  await cache.setCachedList([skill('b')], { isCurrent: () => false });
  expect(await cache.getCachedList()).toMatchObject([{ id: 'a' }]);
  clock.appModeId = 'design';
  expect(await cache.getCachedList()).toBeNull();
  clock.appModeId = 'standard';
  clock.now += 2 * 60 * 60_000;
  expect(await cache.getCachedList()).toBeNull();
  expect(await cache.getCachedList(Infinity)).toHaveLength(1);
  await cache.clearCache();
  expect(await cache.getCachedList(Infinity)).toBeNull();
});

test('readers at the same time share one read, which has every earlier write', async () => {
  const { cache } = openMarket();
  const store = (version: string) =>
    cache.setCachedSkills({ a: { item: skill('a', { version }), fetchedAt: 1 } });
  await store('1.0.0');
  const early = [cache.getCachedSkill('a'), cache.getCachedSkill('a')];
  void store('2.0.0');
  const late = await cache.getCachedSkill('a');
  const [first, second] = await Promise.all(early);
  expect(first).toBe(second);
  expect(late?.item.version).toBe('2.0.0');
});

test("the public market is not told the names of an organisation's or a connector's skills", async () => {
  const installed = ['official', 'enterprise-market', 'connector-market'].map((installSource) => ({
    name: `from ${installSource}`,
    marketSkillId: 'id',
    source: 'user',
    installSource,
  }));
  const { api, market } = openMarket(installed as InstalledSkill[]);
  await market.checkVersions();
  expect(api.checkSkillVersions).toHaveBeenCalledWith(['from official']);
});

test('a late answer never replaces newer industries, and each id of a skill finds them', async () => {
  const { market } = openMarket();
  const ids = { marketResourceId: 'resource', legacySkillId: 'old' };
  const early = market.metadataRefresh.captureRead();
  const late = market.metadataRefresh.captureRead();
  await market.cacheIndustryMetadata([skill('a', { ...ids, visibleIndustries: ['retail'] })], late);
  await market.cacheIndustryMetadata([skill('a', { ...ids, visibleIndustries: ['law'] })], early);
  for (const id of ['a', 'resource', 'old']) {
    expect(await market.readCachedIndustryMetadata(id)).toMatchObject({
      detail: { visibleIndustries: ['retail'] },
    });
  }
  expect(market.metadataRefresh.isCurrent(early)).toBe(false);
  await market.cacheIndustryMetadata([skill('b')], late, industry('retail', false));
  expect(await market.readCachedIndustryMetadata('b')).toEqual({});
});

test.each([
  ['fresh', ['retail'], 0, false],
  ['old, asked for without an industry', ['retail'], 60 * 60_000, true],
  ['old and shown in no industry', [], 60 * 60_000, true],
])('industries that are %s', async (_case, visibleIndustries, age, isRefreshed) => {
  const { clock, market, api } = openMarket();
  const token = market.metadataRefresh.captureRead();
  await market.cacheIndustryMetadata([skill('a', { visibleIndustries })], token);
  clock.now += age;
  expect(await market.getIndustryMetadata('a')).toEqual({ visibleIndustries });
  expect(api.getSkill).toHaveBeenCalledTimes(isRefreshed ? 1 : 0);
});

test('lookups by name use the last list while the market cannot be reached', async () => {
  const { market, api, cache } = openMarket();
  api.listSkills.mockResolvedValue({
    skills: [skill('a', { name: 'report', nameCn: '报告' }), skill('b', { name: 'report-2' })],
    totalSize: 2,
  });
  const names = [' report ', 'report', '', 'none'];
  expect(await market.resolveDisplayMetadataByRuntimeNames(names)).toEqual([
    { runtimeName: 'report', name: 'report', nameCn: '报告' },
  ]);
  await cache.setCachedList([skill('a', { name: 'report' }), skill('b', { name: 'report' })]);
  api.listSkills.mockRejectedValue(new Error('Offline'));
  expect(await market.resolveDisplayMetadataByRuntimeNames(['report'])).toEqual([]);
  expect(market.offlineMode).toBe(true);
  await expect(market.findExactByRuntimeName('none')).rejects.toThrow('Offline');
});

test('installed skills are hidden in industries that do not show them', async () => {
  const installed = (folderName: string, more: Partial<InstalledSkill> = {}) =>
    ({ folderName, source: 'user', marketSkillId: 'law-only', ...more }) as InstalledSkill;
  const getIndustryMetadata = vi.fn<(id: string) => Promise<{ visibleIndustries: string[] }>>(
    async () => ({ visibleIndustries: ['law'] }),
  );
  const findCachedSkill = async (id: string) =>
    skill(id, { marketResourceId: 'resource', legacySkillId: id });
  const skills = [
    installed('a'),
    installed('b'),
    installed('c', { installSource: 'enterprise-market' }),
    installed('d', { marketSkillId: undefined }),
  ];
  const filter = async (selection: string | undefined) =>
    filterIndustryVisibleSkills(skills, () => selection, { getIndustryMetadata, findCachedSkill });
  const visible = await filter('retail');
  expect(visible.map(({ folderName }) => folderName)).toEqual(['c', 'd']);
  expect(getIndustryMetadata).toHaveBeenCalledTimes(1);
  const [first, , third] = await filter('law');
  expect(first).toMatchObject({ marketResourceId: 'resource' });
  expect(third).not.toHaveProperty('marketResourceId');
});

test('the client sends names in batches and explains refusals', async () => {
  const requests: { url: string; body: { names: string[] }; headers: Headers }[] = [];
  let answer = () => Response.json({ versions: { a: '1' }, not_found: ['b'] });
  let scope: object = { isSignedIn: true, isCalibrated: true, userId: 'u' };
  const api = new SkillApiClientImpl({
    userAgent: 'test',
    timeoutMs: 1000,
    retryCount: 2,
    getClientHeaders: () => ({ 'X-Mode': 'standard' }),
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        resolveAuthManager: () => fixedToken('secret'),
        async fetchImpl(url, { body, headers } = {}) {
          const sent = body ? JSON.parse(body as string) : undefined;
          requests.push({ url: (url as URL).href, body: sent, headers: new Headers(headers) });
          return answer();
        },
      }),
    wait: async () => {},
    log,
    hub: {} as HubMarketReader,
    getBaseUrl: () => 'https://market.example',
    readInstallScope: () => scope as never,
  });
  expect(await api.checkSkillVersions(['', ' '])).toEqual({ versions: {}, not_found: [] });
  const names = Array.from({ length: 250 }, (_, index) => `skill-${index}`);
  const { not_found: missing } = await api.checkSkillVersions([...names, ' skill-1 ']);
  expect(requests.map(({ body }) => body.names.length)).toEqual([100, 100, 50]);
  expect(missing).toHaveLength(3);
  expect(requests[0]!.headers.get('authorization')).toBe('Bearer secret');

  answer = () => Response.json({ error_code: 40_401, msg: 'Gone' }, { status: 404 });
  await expect(api.getSharedSkillDetail('a b')).rejects.toMatchObject({
    failure: { code: 40_401 },
    status: 404,
    message: 'Gone',
  });
  expect(requests.at(-1)!.url).toMatch(/share_id=a%20b$/);
  answer = () => new Response('x'.repeat(500), { status: 500, statusText: 'Oops' });
  const failure = await api.getSharedSkillDetail('a').catch((error: Error) => error.message);
  expect(failure).toBe(`HTTP error 500: Oops - Response: ${'x'.repeat(200)}`);

  requests.length = 0;
  answer = () => {
    throw new TypeError('fetch failed');
  };
  await expect(api.getSharedSkillDetail('a')).rejects.toThrow('fetch failed');
  expect(requests).toHaveLength(3);

  const installScope = api.getInstallScope();
  scope = { ...scope, userId: 'other' };
  expect(api.getInstallScope()).not.toBe(installScope);
  scope = { isSignedIn: true, isCalibrated: false };
  expect(() => api.getInstallScope()).toThrow('SKILL_IDENTITY_NOT_CALIBRATED');
});

test('each deployment has its own cache file', () => {
  const file = (environment: 'production' | 'dev', services?: object) =>
    path.basename(resolveMarketCacheFile('/c', 'skills', { environment, services }));
  expect(file('production')).toBe('skills.json');
  const hub = { clientMarketApiSource: 'native-skill-hub', apiBaseUrl: 'https://api.example:8443' };
  expect(file('production', hub)).toBe('skills-production-hub.json');
  expect(file('dev', { ...hub, extensionMarketBaseUrl: 'https://m.example' })).toBe(
    'skills-dev-api.example-8443-gateway.json',
  );
});

test('a refresh runs once for each id', () => {
  const { market } = openMarket();
  let runs = 0;
  const refresh = async (): Promise<never> => {
    runs += 1;
    throw new Error('Offline');
  };
  market.metadataRefresh.refreshInBackground('a', refresh);
  market.metadataRefresh.refreshInBackground('a', refresh);
  expect(runs).toBe(1);
});
