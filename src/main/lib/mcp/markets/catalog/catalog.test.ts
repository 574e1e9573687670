import { mkdirSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { resolveMcpMarketDistribution } from './distribution.ts';
import { catalogToServers, normalizeCatalog, normalizeMcpLazyLoadMetadata } from './documents.ts';
import { McpMarketCatalog } from './market-catalog.ts';
import { MarketSources } from './sources.ts';

const cdnDownloadDomain = 'https://cdn.example';
const product = { product: 'zevudazevud', profileId: 'default', cdnDownloadDomain };

const connector = {
  id: 'notes',
  name: 'Notes',
  items: [
    { id: 'a', type: 'mcp', mcpConfig: { serverName: 'a', config: { url: 'https://a.example' } } },
    { id: 'b', type: 'mcp', mcpConfig: { config: { command: 'b' } } },
    { id: 'c', type: 'mcp', mcpConfig: { serverName: 'c', config: { command: 'c' } } },
    { id: 'd', type: 'skill' },
  ],
};

test.each([
  [{}, 'cn', 'https://cdn.example', true],
  [{ product: 'nuvikwork' }, 'global', 'https://cdn.example', true],
  [{ profileId: ' NuvikWork ' }, 'global', 'https://static.nuvikwork-global.test', false],
  [{ staticResourcesHost: ' https://own.example ' }, 'cn', 'https://own.example', true],
])('the distribution of %j', (facts, variant, host, allowLegacyFallback) => {
  expect(resolveMcpMarketDistribution({ ...product, ...facts })).toMatchObject({
    variant,
    catalogUrl: `${host}/nuvikwork/connector/market.${variant}.json`,
    allowLegacyFallback,
  });
});

function createSources(variables: Record<string, string> = {}) {
  const warn = vi.fn<(message: string, data?: unknown) => void>();
  const home = temporaryDirectory();
  const sources = new MarketSources({
    distribution: () => resolveMcpMarketDistribution(product),
    readVariable: (name) => variables[name],
    cachePath: (name) => path.join(home, 'cache', name),
    homeDirectory: () => home,
    readFile: (file) => readFile(file, 'utf8'),
    log: { warn },
  });
  return { sources, home, warn };
}

test('a setting replaces the source of the catalogue', () => {
  const read = (value: string) => {
    const { sources, home, warn } = createSources({ NUVIKWORK_MCP_MARKET_CATALOG: value });
    return { source: sources.getMarketCatalogSource(), home, warn };
  };
  expect(read('HTTPS://own.example/m.json').source).toMatchObject({
    type: 'remote',
    isOverride: true,
    cachePath: expect.stringMatching(/market\.[\da-f]{12}\.json$/),
  });
  const atHome = read('~');
  expect(atHome.source).toMatchObject({ type: 'localFile', filePath: atHome.home });
  const file = path.join(atHome.home, 'm.json');
  expect(read(pathToFileURL(file).href).source).toMatchObject({ filePath: file });
  const refused = read('ftp://own.example/m.json');
  expect(refused.source).toMatchObject({ type: 'remote', isOverride: false });
  expect(refused.source.fallbackCachePath).toBeUndefined();
  expect(refused.warn.mock.calls[0]![0]).toContain('Unsupported MCP market catalog override');
});

test('a missing or damaged local file gives way to the default source', async () => {
  const file = path.join(temporaryDirectory(), 'market.json');
  const { sources, warn } = createSources({ NUVIKWORK_MCP_MARKET_CATALOG: file });
  expect(await sources.getEffectiveMarketCatalogSource('startup')).toMatchObject({
    type: 'remote',
  });
  writeFileSync(file, '{}');
  expect(await sources.getEffectiveMarketCatalogSource('startup')).toMatchObject({
    type: 'remote',
  });
  writeFileSync(file, JSON.stringify({ connectors: [connector] }));
  expect(await sources.getEffectiveMarketCatalogSource('startup')).toMatchObject({
    filePath: file,
  });
  expect(warn.mock.calls.map(([message]) => message)).toEqual([
    'Local Market MCP catalog file does not exist, using default',
    'Local Market MCP catalog file is invalid, using default',
  ]);
});

test('each usable MCP item of a connector is one server', () => {
  const warn = vi.fn<(message: string, data?: unknown) => void>();
  const servers = catalogToServers(normalizeCatalog({ connectors: [connector] })!, { warn });
  expect(servers).toMatchObject([
    { id: 'a', marketId: 'notes', marketItemId: 'a' },
    { id: 'c', marketId: 'notes', marketItemId: 'c' },
  ]);
  expect(warn).toHaveBeenCalledExactlyOnceWith('Skip invalid market MCP item', {
    connectorId: 'notes',
    itemId: 'b',
  });
});

test('only whole limits within the bounds are kept', () => {
  const limits = { a: 200, ' b': 200, c: 200.5, d: 1, e: 1e9, '': 200 };
  expect(normalizeMcpLazyLoadMetadata({ toolDescriptionMaxCharsByServer: limits })).toEqual({
    toolDescriptionMaxCharsByServer: { a: 200 },
  });
  expect(normalizeMcpLazyLoadMetadata({ toolDescriptionMaxCharsByServer: [] })).toBeUndefined();
});

test('the catalogue survives failed refreshes and a restart without a network', async () => {
  const { sources, home } = createSources();
  const answers = [
    new Response('gone', { status: 503 }),
    new Response(JSON.stringify({ connectors: [connector] })),
    new Response('<html>'),
  ];
  const trackFailure = vi.fn<(failure: { httpStatus: number }) => void>();
  const start = (fetch: typeof globalThis.fetch) =>
    new McpMarketCatalog({ sources, fetch, trackFailure, log: silentLogger });
  const catalog = start(async () => answers.shift()!);
  await expect(catalog.readMarketMcpDefinitions()).rejects.toThrow(
    'MCP market catalog request failed: 503',
  );
  expect(trackFailure.mock.calls[0]![0]).toMatchObject({ httpStatus: 503 });
  expect(await catalog.refreshMarketCatalogOnce('startup')).toEqual({ updated: true });
  expect(await catalog.refreshMarketCatalogOnce('periodic')).toEqual({ updated: false });
  expect(catalog.getMarketMcpServerByIdSync('a')).toMatchObject({ name: 'Notes' });

  const offline = start(async () => {
    throw new TypeError('fetch failed');
  });
  expect(offline.getMarketMcpServerByIdSync('c')).toMatchObject({ name: 'Notes' });
  const reasons: string[] = [];
  offline.onRefreshed((reason) => reasons.push(reason));
  onTestFinished(offline.stopMcpMarketCatalogRefresh);
  mkdirSync(path.join(home, 'cache'), { recursive: true });
  await offline.startMcpMarketCatalogRefresh();
  expect(reasons).toEqual(['startup']);
  expect(offline.getMarketConnectorByServerIdSync('a')).toMatchObject({ id: 'notes' });
});
