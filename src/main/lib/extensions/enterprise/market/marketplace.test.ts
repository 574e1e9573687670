import { expect, test } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { silentLogger as log } from '#shared/logger.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import { PREMIUM_IAM_BASE_URL } from '#shared/profile/premium-iam-base-url.ts';
import { organizationId, startEnterpriseRuntime } from '../test/enterprise-runtime.ts';
import {
  buildCapabilitySettingsFromResourceSettings,
  DEFAULT_CAPABILITY_SETTINGS,
  normalizeCapabilitySettings,
} from './capability-settings.ts';
import {
  type ConnectorRegistry,
  EnterpriseConnectors,
  toConnectorMarketsResult,
} from './enterprise-connectors.ts';
import { MarketplaceApiHttpError } from './marketplace-api-error.ts';
import { EnterpriseMarketplaceService } from './marketplace-service.ts';
import { resolvePremiumMarketBase } from './premium-edition.ts';
import { buildEnterprisePluginsPayload } from './premium-payloads.ts';
import { createMarketSettingsRefresher } from '../configuration/settings-refresher.ts';

type ServiceDeps = ConstructorParameters<typeof EnterpriseMarketplaceService>[0];

/** Creates a service whose requests are answered by `answer`, and lists their paths. */
function openMarketplace(
  answer: (path: string, query: Record<string, unknown>) => unknown,
  overrides: Partial<ServiceDeps> = {},
) {
  const requests: string[] = [];
  const remembered = new Map<string, typeof DEFAULT_CAPABILITY_SETTINGS>();
  const createApi = (base: string): ServiceDeps['api'] => {
    const get = async (path: string, query = {}): Promise<unknown> => {
      requests.push(path);
      return answer(path, query);
    };
    const api = {
      get,
      getUrl: (url: string) => get(url),
      resolveUrl: (path: string) => base + path,
    };
    return api as unknown as ServiceDeps['api'];
  };
  const api = createApi('https://org');
  const service = new EnterpriseMarketplaceService({
    account: () => ({ organizationId: 'org', isEnterprise: true }),
    captureGuard: () => () => {},
    api,
    connectorApi: api,
    connectors: undefined as never,
    premium: () => undefined,
    isLegacyMarketFallbackBlocked: () => false,
    client: 'desktop',
    lastSettings: {
      read: (id) => remembered.get(id),
      write: (id, value) => void remembered.set(id, value),
    },
    log,
    ...overrides,
  });
  return { service, requests, createApi };
}

test('members see their organisation’s market, and others do not', async () => {
  const { services, run, backend } = await startEnterpriseRuntime(startTestBackend);
  const { marketplace } = services;
  const list = await run(() =>
    marketplace.listMarkets({ contentType: 'skills', keyword: 'brief' }),
  );
  expect(list.markets[0]?.items.map(({ id }) => id)).toEqual(['client-brief']);
  const [plugins] = (await run(() => marketplace.listMarkets({ contentType: 'plugins' }))).markets;
  expect(plugins?.items[0]).toMatchObject({
    id: 'project-kickoff',
    contains: { skill: 1, command: 1 },
  });
  const { categories } = await run(() => marketplace.listCategories('skills'));
  expect(categories[0]).toMatchObject({ id: 'writing', nameEn: 'Writing' });
  await expect(run(() => marketplace.authorizeItem('skills', 'unknown'))).rejects.toThrow(
    'IDENTITY_ACCESS_DENIED',
  );
  expect(await run(() => marketplace.authorizeItem('skills', 'house-style'))).toMatchObject({
    downloadUrl: expect.stringMatching(/^https:/),
    fileHash: expect.stringMatching(/^[\da-f]{64}$/),
  });

  const { accessToken } = backend.signIn();
  const response = await backend.fetch(
    'https://api.nuvikwork.test/api/v1/organizations/current/skills',
    { headers: { authorization: `Bearer ${accessToken}` } },
  );
  expect(response.status).toBe(403);
});

test('searches all pages for an item before it refuses it', async () => {
  const pageOf = (current: unknown) => ({
    collections: [
      { collection_id: 'c', collection_name: 'C', items: [{ item_id: `item-${String(current)}` }] },
    ],
    page: { current_page: Number(current), last_page: 3 },
  });
  const { service, requests } = openMarketplace((path, query) =>
    path.endsWith('/download')
      ? { download_url: 'https://files/a.zip' }
      : pageOf(query['pagination.current_page']),
  );
  expect(await service.authorizeItem('skills', 'item-3')).toMatchObject({
    id: 'item-3',
    downloadUrl: 'https://files/a.zip',
  });
  expect(requests).toHaveLength(4);
  await expect(service.authorizeItem('skills', 'item-4')).rejects.toThrow('IDENTITY_ACCESS_DENIED');
  expect(requests).toHaveLength(7);
  const empty = openMarketplace(() => ({ download_url: '' }));
  await expect(empty.service.fetchDownloadInfo('skills', 'a')).rejects.toMatchObject({
    status: 502,
  });
});

test('an outage lifts no restriction, and is not reported as a refresh', async () => {
  const banned = { resource_type: 'skill', public_market_visible: false };
  let isDown = false;
  const { service, requests, createApi } = openMarketplace(() => {
    if (isDown) throw new MarketplaceApiHttpError({ status: 503 });
    return { settings: [banned] };
  });
  const isVisible = async () => (await service.fetchCapabilitySettings()).skill.publicMarketVisible;
  expect(await isVisible()).toBe(false);
  isDown = true;
  expect(await isVisible()).toBe(false);
  isDown = false;
  let broadcasts = 0;
  const refresh = createMarketSettingsRefresher({
    fetchSettings: () => service.readCapabilitySettings(),
    broadcast: () => (broadcasts += 1),
    log,
  });
  expect([await refresh(), broadcasts, requests.length]).toEqual([true, 1, 3]);
  isDown = true;
  expect([await refresh(), broadcasts]).toEqual([false, 1]);
  expect(await isVisible()).toBe(false);

  const other = openMarketplace(
    (path) => ({
      settings: [
        { resource_type: 'connector', personal_upload_enabled: path.startsWith('https://org') },
      ],
    }),
    { connectorApi: createApi('https://connectors') },
  );
  expect((await other.service.fetchCapabilitySettings()).connector.personalUploadEnabled).toBe(
    false,
  );
});

test('the two editions have their own defaults for missing settings', () => {
  const entry = [{ resource_type: 'plugin', public_market_enabled: false }];
  expect(buildCapabilitySettingsFromResourceSettings(entry).plugin).toEqual({
    publicMarketVisible: false,
    personalUploadEnabled: true,
    teamSubmissionEnabled: false,
  });
  expect(normalizeCapabilitySettings({ settings: entry })).toEqual(DEFAULT_CAPABILITY_SETTINGS);
  expect(
    buildEnterprisePluginsPayload({
      plugins: [{ plugin_id: 7, skill_count: 2, command_count: 0 }, {}],
      pages: { current_page: 1, last_page: 2 },
    }),
  ).toMatchObject({
    collections: [{ type: 'plugins', items: [{ item_id: '7', contains: { skill: 2 } }] }],
    page: { last_page: 2 },
  });
  expect(buildEnterprisePluginsPayload({ skills: [] })).toBeNull();
});

test('errors say why the market is unavailable', () => {
  const { service } = openMarketplace(() => ({}));
  const reasons = [401, 403, 404, 501, 500].map((status) =>
    service.toUnavailableReason(new MarketplaceApiHttpError({ status })),
  );
  expect(reasons).toEqual([
    'unauthorized',
    'unauthorized',
    'not_deployed',
    'not_deployed',
    'error',
  ]);
  const long = 'x'.repeat(600);
  const { trpcDetails } = new MarketplaceApiHttpError({
    status: 500,
    message: long,
    errorType: long,
  });
  expect([trpcDetails?.errorType, trpcDetails?.errorMessage]).toEqual([
    long.slice(0, 100),
    long.slice(0, 500),
  ]);
});

test('only the latest list of connectors is registered, and a search replaces nothing', async () => {
  const calls: string[] = [];
  const registry: ConnectorRegistry = {
    getRegistryGeneration: () => 1,
    replaceEnterpriseLoadedServers: () => void calls.push('replace'),
    registerEnterpriseLoadedServers: () => void calls.push('register'),
    toMarketServers: () => [],
  };
  const connectors = new EnterpriseConnectors({
    api: { get: async () => ({ connectors: [], pages: {} }) },
    organizationId: () => organizationId,
    captureGuard: () => () => {},
    registry: () => registry,
  });
  const overtaken = connectors.listConnectorMarketServers();
  const accepted = connectors.listConnectorMarketServers({}, undefined, {
    allowSupersededConnectorResult: true,
  });
  await connectors.listConnectorMarketServers({ page: 2 });
  await expect(overtaken).rejects.toThrow('IDENTITY_ENTERPRISE_REQUEST_STALE');
  expect((await accepted).servers).toEqual([]);
  await connectors.listConnectorMarketServers({ keyword: 'x' });
  await connectors.listConnectorMarketServers({ keyword: ' ' });
  expect(calls).toEqual(['register', 'register', 'replace']);
});

test('a connector with several servers is one item', () => {
  const servers = [' a ', 'a', ' ', 'b'].map(
    (marketId, index) => ({ marketId, name: `${index}`, id: `${index}` }) as MarketServer,
  );
  const page = { servers, currentPage: 1, pageSize: 100, totalSize: 250, hasMore: true };
  const result = toConnectorMarketsResult(page);
  expect(result.markets[0]?.items.map(({ id, name }) => [id, name])).toEqual([
    ['a', '0'],
    ['b', '3'],
  ]);
  expect(result.page?.lastPage).toBe(3);
  const empty = toConnectorMarketsResult({ ...page, servers: [], pageSize: 0 });
  expect([empty.markets, empty.page?.lastPage]).toEqual([[], 1]);
});

test('the premium market is on the server that signs its members in', () => {
  expect(resolvePremiumMarketBase()).toBe(PREMIUM_IAM_BASE_URL);
});
