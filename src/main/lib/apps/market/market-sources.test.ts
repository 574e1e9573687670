import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { TestAccount } from '#test/account.ts';
import { appMarketPaths } from '#shared/apps/market.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import { signInTestAccount } from '#test/account.ts';
import { AppMarkets, createHttpContext } from './market-sources.ts';
import type { MarketRequestContext } from './market-ports.ts';
import { HttpAppMarketplaceSource } from './marketplace-source.ts';

const appId = 'com.nuvikwork.expenses';
const baseUrl = `${featureOrigins.appUpdates}/`;

function createMarkets({ manager, backend }: TestAccount, options: object = {}) {
  const warnings: string[] = [];
  const markets = new AppMarkets({
    accounts: manager,
    getLanguage: () => 'zh-HK',
    fetch: backend.fetch,
    readBaseUrl: () => baseUrl,
    readOfficialBaseUrl: () => undefined,
    allowInsecureHttp: false,
    log: { warn: (message) => warnings.push(message) },
    ...options,
  });
  return { markets, warnings };
}

it('lists, describes, finds and downloads an application of the marketplace', async () => {
  const account = await signInTestAccount('local-harbour');
  const {
    catalog,
    release: releases,
    package: packages,
  } = createMarkets(account).markets.getMarketSources();
  const { categories } = await catalog.list({});
  expect(categories).toContainEqual({
    code: 'finance',
    displayNameI18n: { en: 'Finance', zh: '财务' },
  });
  expect((await catalog.list({ categoryId: 'finance' })).items.map(({ id }) => id)).toEqual([
    appId,
  ]);
  const { items } = await catalog.list({ query: ' 报销 ' });
  expect(items).toMatchObject([
    { type: 'app', id: appId, name: '报销', fields: { availability: { status: 'available' } } },
  ]);
  expect(await catalog.get(appId)).toMatchObject({
    item: items[0],
    fields: { releaseNotes: '首个版本。' },
  });
  expect(await catalog.get('com.example.none')).toBeNull();

  // A rejected token is replaced once.
  account.backend.accounts.expireTokens();
  const results = await releases.queryMetadata([
    { appId, intent: 'install' },
    { appId: 'com.example.none', intent: 'install' },
  ]);
  expect(results).toMatchObject([
    { appId, status: 'available', release: { nkappRawMeta: { id: appId } } },
    { status: 'unavailable', reason: 'not-found' },
  ]);
  const release = results[0]!.release!;
  let received = 0;
  const archive = await packages.download(appId, release, {
    onProgress: (bytes) => (received = bytes),
  });
  expect([archive.length, received]).toEqual([release.sizeBytes, release.sizeBytes]);
  const earlier = { ...release, archiveSha256: '0'.repeat(64) };
  await expect(packages.download(appId, earlier)).rejects.toThrow('release-changed');

  const { version, archiveSha256 } = release;
  expect(await releases.query([{ appId, installed: { version, archiveSha256 } }])).toMatchObject([
    { reason: 'no-release', baselineEvidence: { recognized: true } },
  ]);
});

it('never sends the token of an identity that has changed', async () => {
  const { manager } = await signInTestAccount('local-harbour');
  const getLanguage = () => 'en' as const;
  const context = await createHttpContext({ accounts: manager, getLanguage });
  expect(context).toMatchObject({
    uid: 'user-local',
    orgIds: ['org-harbour'],
    client: { locale: 'en-US', manifestVersions: [3, 4] },
  });
  const captureIdentity = () => () => {
    throw new Error('changed');
  };
  const changed = createHttpContext({ accounts: manager, getLanguage, captureIdentity });
  await expect(changed).rejects.toThrow('changed');
  const accounts = { getUser: () => undefined, ensureFreshAccessToken: async () => null };
  await expect(createHttpContext({ accounts, getLanguage })).rejects.toThrow('apps-auth-required');
});

it('offers nothing without a valid address, and follows a new one', async () => {
  const account = await signInTestAccount();
  let address: string | undefined = 'http://apps.example.test/';
  const { markets, warnings } = createMarkets(account, { readBaseUrl: () => address });
  const { catalog, release } = markets.getMarketSources();
  expect(await catalog.list({})).toEqual({ categories: [], items: [] });
  expect(
    await release.query([{ appId, installed: { version: '1.0.0', archiveSha256: '' } }]),
  ).toEqual([{ appId, status: 'unavailable', reason: 'source-unavailable' }]);
  expect(markets.getMarketSources().catalog).toBe(catalog);
  expect(warnings).toHaveLength(1);
  address = baseUrl;
  expect((await markets.getMarketSources().catalog.list({})).items).not.toEqual([]);
});

const testContext: MarketRequestContext = {
  accessToken: 'token',
  orgIds: [],
  client: {
    product: 'test',
    clientVersion: '1.0.0',
    channel: 'stable',
    platform: 'linux',
    arch: 'x64',
    locale: 'en-US',
    runtimeVersion: '1.0.0',
    manifestVersions: [4],
    packageTargetVersion: 1,
  },
};

/** Creates a client whose marketplace gives the answer for the path. */
function createSource(answers: Record<string, () => Response>, options: object = {}) {
  const requested: string[] = [];
  const source = new HttpAppMarketplaceSource({
    baseUrl: 'https://market.test/v1',
    context: async () => testContext,
    async fetcher(input) {
      const { pathname } = new URL(input as string | URL);
      requested.push(pathname);
      return answers[pathname.replace('/v1/', '')]!();
    },
    ...options,
  });
  return { source, requested };
}

const item = (id: string, more: object = {}) => ({
  appId: id,
  name: id,
  summary: '',
  iconUrl: null,
  publisher: { name: 'Maker' },
  categoryIds: [],
  displayVersion: '2.0.0',
  availability: { status: 'unavailable', reasonCode: 'RUNTIME_INCOMPATIBLE' },
  ...more,
});

it('hides internal applications and says why others do not run here', async () => {
  const items = [
    item('old'),
    item('hidden', { presentation: { hidden: true } }),
    item('com.nuvikwork.nkoffice'),
    item('mac', { availability: { status: 'unavailable', reasonCode: 'PLATFORM_UNSUPPORTED' } }),
  ];
  const release = {
    version: '2.0.0',
    archiveSha256: 'a'.repeat(64),
    sizeBytes: 1,
    nkappRawMeta: {},
    packageUrl: '',
  };
  const result = {
    appId: 'old',
    status: 'unavailable',
    reasonCode: 'RUNTIME_INCOMPATIBLE',
    compatibilityCode: 'RUNTIME_VERSION_UNSUPPORTED',
    release,
  };
  let metadata = () => Response.json({ results: [result] });
  const { source, requested } = createSource({
    [appMarketPaths.catalog]: () => Response.json({ items, nextCursor: null }),
    [appMarketPaths.metadata]: () => metadata(),
  });
  const readReasons = async () =>
    (await source.list({})).items.map(({ id, fields }) => [
      id,
      fields.availability.compatibilityReason,
    ]);
  const mac = ['mac', 'RUNTIME_PLATFORM_UNSUPPORTED'];
  expect(await readReasons()).toEqual([['old', 'RUNTIME_VERSION_UNSUPPORTED'], mac]);
  expect(requested).toEqual(['/v1/catalog/query', '/v1/metadata/query']);
  metadata = () => new Response('', { status: 500 });
  expect(await readReasons()).toEqual([['old', undefined], mac]);
  metadata = () => Response.json({ results: [] });
  await expect(source.queryMetadata([{ appId: 'old', intent: 'install' }])).rejects.toThrow(
    'NKAPP metadata result count does not match request',
  );
  metadata = () => Response.json({ marketDisabled: true });
  expect(await source.queryMetadata([{ appId: 'old', intent: 'install' }])).toEqual([
    { appId: 'old', status: 'unavailable', reason: 'market-disabled' },
  ]);
});

it('follows neither a package to this computer nor a request to anywhere', async () => {
  const reached: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    reached.push(url);
    if (url === '/inside') return response.end('package');
    const location = `http://127.0.0.1:${(server.address() as AddressInfo).port}/inside`;
    return response.writeHead(307, { location }).end();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const release = {
    version: '2.0.0',
    archiveSha256: sha256Hex('package'),
    sizeBytes: 7,
    nkappRawMeta: {},
    packageUrl: 'https://market.test/package',
  };
  const results = [{ appId: 'app', status: 'available', release }];
  // The marketplace is a real server, which has another name for its client.
  const fetcher: NetworkFetch = async (input, init) => {
    const { hostname, pathname } = new URL(input as string);
    if (pathname.endsWith(appMarketPaths.metadata)) return Response.json({ results });
    return fetch(hostname === 'market.test' ? `http://127.0.0.1:${port}${pathname}` : input, init);
  };
  const { source } = createSource({}, { fetcher, allowInsecureHttp: true });
  await expect(source.download('app', release)).rejects.toThrow('NKAPP package URL is not allowed');
  release.packageUrl = `http://localhost:${port}/inside`;
  await expect(source.download('app', release)).rejects.toThrow('NKAPP package URL is not allowed');
  await expect(source.list({})).rejects.toThrow('fetch failed');
  expect(reached).toEqual(['/package', '/v1/catalog/query']);

  release.sizeBytes = 2 ** 40;
  await expect(source.download('app', release)).rejects.toThrow(
    'NKAPP response exceeds size limit',
  );
});

it('limits what it reads, and where from', async () => {
  const long = JSON.stringify({ items: [], more: 'x'.repeat(100) });
  const answers = [
    new Response('{}', { headers: { 'content-length': '101' } }),
    new Response(new Blob([long]).stream()),
  ];
  const { source } = createSource(
    { [appMarketPaths.catalog]: () => answers.shift()! },
    { maxResponseBytes: 100 },
  );
  for (const _ of answers.slice()) {
    await expect(source.list({})).rejects.toMatchObject({
      message: 'NKAPP response exceeds size limit',
      status: 200,
    });
  }
  const refused = 'NKAPP marketplace base URL is not allowed';
  for (const [address, message] of [
    ['market', 'Invalid NKAPP marketplace base URL'],
    ['http://market.test/', refused],
    ['https://user@market.test/', refused],
    ['https://market.test/?a=1', refused],
  ]) {
    expect(() => createSource({}, { baseUrl: address })).toThrow(message);
  }
  expect(() => createSource({}, { timeoutMs: 0 })).toThrow('timeoutMs');
  createSource({}, { baseUrl: 'http://market.test/', allowInsecureHttp: true });
});
