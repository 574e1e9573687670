import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { fixedToken } from '#main/auth/api/api-session.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { MarketCache } from '../skill-market/cache/market-cache.ts';
import { HubMarketReader } from '../skill-hub/hub-market-reader.ts';
import { createNativeSkillHubReader } from '../skill-hub/skill-hub-reader.ts';
import { apiResponseToCloudPlugin, type CloudPlugin, mapSkillComponent } from './cloud-plugin.ts';
import { MarketPluginLookup } from './market-plugin-lookup.ts';
import { PluginApiClientImpl } from './plugin-api-client.ts';
import { PluginMarketServiceImpl } from './plugin-market-service.ts';
import { RemotePluginPackages } from './remote-packages.ts';

const response = (id: string, more: object = {}) => ({ plugin_id: id, plugin_name: id, ...more });

const cloudPlugin = (id: string, more: Partial<CloudPlugin> = {}): CloudPlugin => ({
  ...apiResponseToCloudPlugin(response(id)),
  marketSource: 'server',
  ...more,
});

function openService(
  listPlugins: PluginApiClientImpl['listPlugins'],
  getLocalDataFile = (): string | undefined => undefined,
) {
  const file = path.join(temporaryDirectory(), 'plugins.json');
  return new PluginMarketServiceImpl({
    api: { listPlugins, getPluginDetail: async (id) => response(id) },
    cache: new MarketCache<CloudPlugin>({
      kind: 'plugin',
      getFile: () => file,
      getAppModeId: () => 'standard',
      idOf: ({ marketPluginId }) => marketPluginId,
      now: Date.now,
      log,
    }),
    getLocalDataFile,
    now: Date.now,
    log,
  });
}

test.each([
  ['one full page', { total: 2, pageSize: 2 }, 1],
  ['one plugin more', { total: 3, pageSize: 2 }, 2],
  ['a page size of 0', { total: 2, pageSize: 0 }, 1],
  ['a total that is never reached', { total: 1000, pageSize: 2 }, 3],
])('reads the whole market: %s', async (_case, { total, pageSize }, requests) => {
  const available = Math.min(total, 4);
  const listPlugins = vi.fn<PluginApiClientImpl['listPlugins']>(async ({ page }) => {
    const size = pageSize || 50;
    const count = Math.max(0, Math.min(size, available - (page - 1) * size));
    return {
      plugins: Array.from({ length: count }, (_, index) => response(`${page}-${index}`)),
      pages: { current_page: page, page_size: pageSize, total_size: total },
    };
  });
  expect(await openService(listPlugins).fetchAllFromApi()).toHaveLength(available);
  expect(listPlugins).toHaveBeenCalledTimes(requests);
});

test('a market that repeats its first page is not read for ever', async () => {
  const market = openService(async () => ({
    plugins: [response('a')],
    pages: { current_page: 1, page_size: 1, total_size: 5 },
  }));
  await expect(market.refreshCache()).rejects.toThrow('Plugin market pagination did not advance');
});

test('a repeated page ends the list, and an invalid plugin does not hide the others', async () => {
  const market = openService(async ({ page }) => ({
    plugins: [response('a'), { plugin_id: 7 }, response('b')],
    pages: { current_page: page, page_size: 1, total_size: 1_000_000_000 },
  }));
  const plugins = await market.fetchAllFromApi();
  expect(plugins.map(({ marketPluginId }) => marketPluginId)).toEqual(['a', 'b']);
});

test('a local catalogue takes the place of the market', async () => {
  const file = path.join(temporaryDirectory(), 'market.json');
  writeFileSync(file, JSON.stringify({ plugins: [response('kit'), response('planner')] }));
  const request = { keyword: 'KIT', page: 1, pageSize: 10 };
  const offline = async (): Promise<never> => {
    throw new Error('Offline');
  };
  const market = openService(offline, () => file);
  const page = await market.listPaginated(request);
  expect(page).toMatchObject({
    totalSize: 1,
    plugins: [{ folderName: 'kit', marketSource: 'local' }],
  });
  const lookup = new MarketPluginLookup({ market, log });
  expect(lookup.localPlugins.size).toBe(0);
  await lookup.initMarketPluginsCache();
  expect(Array.from(lookup.localPlugins.keys())).toEqual(['kit', 'planner']);
  const broken = openService(offline, () => `${file}.missing`);
  expect(await broken.list()).toEqual([]);
});

test('lists and details without an answer are read again with growing pauses', async () => {
  const waits: number[] = [];
  const fetch = vi.fn<typeof globalThis.fetch>(async () => {
    throw new TypeError('fetch failed');
  });
  const hub = new HubMarketReader({
    createReader: (timeoutMs, appModeId, beforeSend) =>
      createNativeSkillHubReader(timeoutMs, appModeId, beforeSend, {
        deploymentServices: () => undefined,
        authRealm: () => 'standard',
        productBaseUrl: () => 'https://market.example',
        tokens: () => fixedToken('token'),
        fetch,
      }),
  });
  const api = new PluginApiClientImpl({
    userAgent: 'test',
    timeoutMs: 8000,
    retryCount: 3,
    getClientHeaders: () => ({}),
    wait: async (milliseconds) => void waits.push(milliseconds),
    log,
    hub,
    getBaseUrl: () => 'https://market.example',
    fetchExpertKitConnectorRefs: async (id, { timeoutMs }) => [id, String(timeoutMs)],
  });
  await expect(api.listPlugins({ page: 1, pageSize: 10 })).rejects.toThrow('fetch failed');
  expect(fetch).toHaveBeenCalledTimes(4);
  expect(waits.splice(0)).toEqual([1000, 2000, 4000]);
  fetch.mockImplementationOnce(() => Promise.reject(new TypeError('fetch failed')));
  fetch.mockImplementation(async () => Response.json({}, { status: 503 }));
  await expect(api.getPluginDetail('kit')).rejects.toThrow('503');
  expect(waits).toEqual([1000]);

  const ids = { uuid: 'featured', externalRef: 'kit' };
  expect(await api.getExpertKitConnectorRefs('kit', undefined, ids)).toEqual(['featured', '5000']);
  await expect(api.getExpertKitConnectorRefs('other', undefined, ids)).rejects.toThrow(
    'PLUGIN_MARKET_IDENTITY_MISMATCH',
  );
});

test('an installed folder stems from the plugin of its id, its name or its folder', async () => {
  const plugins = [
    cloudPlugin('a', { pluginName: 'Sales Kit' }),
    cloudPlugin('b'),
    cloudPlugin('c'),
  ];
  const list = async () => plugins;
  const market = { list, listForIndustry: list, listLocal: list };
  const lookup = new MarketPluginLookup({ market, log });
  const find = (folderName: string, manifest?: object) =>
    lookup.resolveCloudMarketPluginForInstalledFolder(plugins, folderName, manifest as never)
      ?.marketPluginId;
  expect(find('c', { name: 'sales-kit', dovriMarket: { pluginId: 'b' } })).toBe('b');
  expect(find('c', { name: 'sales-kit', dovriMarket: { pluginId: 'gone' } })).toBe('a');
  expect(find('c')).toBe('c');
  expect(find('d', { name: 'none' })).toBeUndefined();

  plugins.push(cloudPlugin('imitation', { folderName: 'c' }));
  const industry = { code: 'retail', isCurrent: () => true, assertCurrent: () => {} };
  const found = lookup.findCloudMarketPluginByFolderName('c', undefined, industry, 'c');
  await expect(found).rejects.toThrow('PLUGIN_MARKET_IDENTITY_MISMATCH');
});

test.each([
  [{ fileHash: 'abc' }, 'abc'],
  [{ version: '1.2', contentUpdatedAt: '2024-01-01T00:00:00Z' }, '1.2-2024-01-01T00-00-00Z'],
  [{}, 'latest-current'],
])('a package of %j is cached under %s', (more, tag) => {
  const packages = new RemotePluginPackages({
    getUserDataDirectory: () => '/data',
    getLocalPackageDirectory: () => undefined,
    fetch,
    log,
  });
  const file = packages.getRemotePluginPackageCachePath(cloudPlugin('kit', more));
  expect(file).toBe(path.join('/data/Cache/plugins/packages/kit', tag, 'package.zip'));
  expect(() => packages.getRemotePluginPackageCachePath(cloudPlugin('..'))).toThrow('Invalid');
});

test('a component with a Chinese name only keeps its id as the folder', () => {
  expect(mapSkillComponent({ id: 'quotes', name_cn: '报价' })).toMatchObject({
    name: '报价',
    folderName: 'quotes',
  });
});
