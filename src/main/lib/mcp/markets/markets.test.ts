import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import { hubDetailPath, hubListPath } from '#shared/skill-hub/paths.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createConnectorRecord } from '../connectors/custom-config.ts';
import { echoProgram } from '../test/runtime.ts';
import { startTestMarkets } from './test/markets.ts';

test('a user finds a connector, installs it, fills in its key and removes it', async () => {
  const { markets, asUser, outside, service, scope, waitFor } = await startTestMarkets(
    await startTestBackend(),
  );
  const { lists, installs, refresh, hub, captureContext } = markets;

  const categories = await asUser(() => refresh.listConnectorCategories());
  expect(categories).toContainEqual({
    code: 'projects',
    displayNameI18n: { en: 'Projects and tasks', zh: '项目与任务' },
    itemCount: expect.any(Number),
  });
  const found = await asUser(() =>
    lists.listPublicConnectorCatalog({ keyword: 'pull request', category: 'projects' }),
  );
  expect(found).toMatchObject({ source: 'biz', totalSize: 1, hasMore: false });
  expect(found.servers[0]).toMatchObject({ id: 'github', installed: false, catalogSummary: true });
  const detail = await asUser(() =>
    hub.readPublicConnectorDetail(found.servers[0]!.marketResourceId!, captureContext()),
  );
  expect(detail.parameters).toMatchObject([{ key: 'api_key', required: true, sensitive: true }]);

  // Two clicks install it once.
  const install = () => installs.installMarketServer('github', 'market');
  const results = await Promise.all([asUser(install), asUser(install)]);
  expect(results.filter(({ alreadyInstalled }) => alreadyInstalled)).toHaveLength(1);
  expect(await asUser(install)).toMatchObject({ success: true, alreadyInstalled: true });
  expect(await waitFor('github', 'needs-setup')).toMatchObject({ hasParameters: true });
  expect(outside).toEqual([]);

  const save = (value: string | null) =>
    asUser(() => installs.setMarketServerParameters('github', { api_key: value }));
  for (const unusable of ['two\nlines', '密钥'])
    await expect(save(unusable)).rejects.toThrow('MCP_MARKET_KEY_INVALID_VALUE');
  await expect(save(null)).rejects.toThrow('MCP_MARKET_KEY_REQUIRED');
  await save('ghp_1');
  await eventually(() => outside.length).toBeGreaterThan(0);
  expect(outside[0]!.headers.get('authorization')).toBe('Bearer ghp_1');
  await save(null);
  const shown = await asUser(() => installs.getMarketServerParameters('github'));
  expect(shown.filledKeys).toEqual(['api_key']);
  expect(JSON.stringify([shown, service.getServers(scope!)])).not.toContain('ghp_1');

  const again = await asUser(() => lists.listPublicConnectorCatalog({ keyword: 'github' }));
  expect(again.servers[0]).toMatchObject({ id: 'github', installed: true });
  await asUser(() => installs.uninstallMarketServer('github'));
  expect(service.getServers(scope!)).toEqual([]);
});

test('a local connector starts with the values that the user has filled in', async () => {
  const { markets, asUser, waitFor } = await startTestMarkets(await startTestBackend());
  const program = echoProgram();
  const programArgs = 'args' in program ? (program.args ?? []) : [];
  const resolvedDefinition: MarketServer = {
    id: 'echo',
    name: 'Echo',
    marketId: 'market-echo',
    marketItemId: 'echo',
    defaultEnabled: false,
    defaultConfig: { ...program, args: programArgs.with(1, '${MODE}'), _source: 'custom' },
    parameters: [{ key: 'MODE', required: true }],
  };
  const options = { resolvedDefinition, parameters: { MODE: 'plain', other: 'x' } };
  await asUser(() => markets.installs.installMarketServer('echo', 'market', undefined, options));
  const { tools } = await waitFor('echo', 'connected');
  expect(tools.map(({ name }) => name)).toContain('echo');
  expect(await asUser(() => markets.installs.getMarketServerParameters('echo'))).toMatchObject({
    filledKeys: ['MODE'],
  });
});

test('a connector of which only the name is left can be installed again', async () => {
  const { markets, asUser, runtime, scope, waitFor } = await startTestMarkets(
    await startTestBackend(),
  );
  const rest = { enabled: false, _source: 'market', _marketId: 'market-echo' } as const;
  runtime.identityConnectorConfigOwner.mutateSync(scope!, ({ connectors }) => {
    connectors.push({ ...createConnectorRecord('echo', rest), claimState: 'requires_setup' });
  });
  const resolvedDefinition: MarketServer = {
    id: 'echo',
    name: 'Echo',
    marketId: 'market-echo',
    marketItemId: 'echo',
    defaultEnabled: false,
    defaultConfig: { ...echoProgram() },
  };
  const install = () =>
    markets.installs.installMarketServer('echo', 'market', undefined, { resolvedDefinition });
  expect(await asUser(install)).toMatchObject({ alreadyInstalled: false });
  await waitFor('echo', 'connected');
});

test('the keys of a connector from a package can be changed, but only after a test', async () => {
  const { markets, asUser, runtime, scope } = await startTestMarkets(await startTestBackend());
  const config = {
    type: 'http',
    url: 'https://crm.invalid/mcp',
    _customApiKey: true,
    _marketCredentialSchema: [{ field_key: 'KEY', label: 'Key', required: true }],
    _marketCredentialMapping: [{ header_name: 'X-Key', value_template: '{KEY}' }],
    _parameters: { KEY: 'old' },
  } as const;
  runtime.identityConnectorConfigOwner.mutateSync(scope!, ({ connectors }) => {
    connectors.push(createConnectorRecord('crm', config));
  });
  const { installs } = markets;
  expect(await asUser(() => installs.getMarketServerParameters('crm'))).toMatchObject({
    parameters: [{ key: 'KEY', label: 'Key' }],
    filledKeys: ['KEY'],
  });
  await expect(
    asUser(() => installs.setMarketServerParameters('crm', { KEY: 'untested' })),
  ).rejects.toThrow('IDENTITY_CONNECTOR_NOT_FOUND');
});

test('a value that cannot be sent stops only its own connector', async () => {
  const { markets, asUser, service, scope, runtime, waitFor } = await startTestMarkets(
    await startTestBackend(),
  );
  const install = (name: string, options = {}) =>
    asUser(() => markets.installs.installMarketServer(name, 'market', undefined, options));
  await expect(install('github', { parameters: { api_key: '密钥' } })).rejects.toThrow(
    'MCP_MARKET_KEY_INVALID_VALUE',
  );
  await install('github');
  // Earlier releases have stored such keys.
  runtime.identityConnectorConfigOwner.mutateSync(scope!, ({ connectors }) => {
    connectors[0]!.config._parameters = { api_key: '密钥' };
  });
  const resolvedDefinition: MarketServer = {
    id: 'site',
    name: 'Site',
    marketId: 'market-site',
    marketItemId: 'site',
    defaultEnabled: false,
    defaultConfig: { type: 'http', url: 'https://${SITE}.example/mcp', _source: 'custom' },
    parameters: [{ key: 'SITE', required: true }],
  };
  await install('site', { resolvedDefinition, parameters: { SITE: 'my site' } });
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  await waitFor('echo', 'connected');
  await waitFor('site', 'failed');
  await waitFor('github', 'needs-setup');
});

test('nothing is installed under a taken name, as another resource, or for another identity', async () => {
  const { markets, asUser, backend, service, scope, signInAs } = await startTestMarkets(
    await startTestBackend(),
  );
  const { installs, captureContext } = markets;
  await service.createCustomMcpServer(scope!, 'github', { ...echoProgram(), enabled: false });
  await expect(
    asUser(() => installs.installMarketServer('github', 'market')),
  ).rejects.toMatchObject({
    code: 'MCP_MARKET_RESOURCE_CONFLICT',
    trpcDetails: { reason: 'MCP_MARKET_NAME_TAKEN' },
  });
  await expect(
    asUser(() =>
      installs.installIndustryMarketServer('notion', 'connector.linear', captureContext()),
    ),
  ).rejects.toThrow('MCP_MARKET_RESOURCE_CONFLICT');
  await expect(asUser(() => installs.installMarketServer('nowhere', 'market'))).rejects.toThrow(
    'MCP_MARKET_SERVER_NOT_FOUND',
  );

  const path = `${hubDetailPath('connector', 'connector.linear')}/install-config`;
  const release = backend.faultInjector.hold({ path });
  const started = asUser(() => installs.installMarketServer('linear', 'market'));
  await eventually(() => backend.faultInjector.received.map((request) => request.path)).toContain(
    path,
  );
  signInAs('somebody-else');
  release();
  await expect(started).rejects.toThrow('Industry selection changed');
  signInAs(undefined);
});

test('what the user is told of a connector gets installed, also if another one has its name', async () => {
  const folder = temporaryDirectory();
  const oauth = { authorizationUrl: 'https://x.example/a', tokenUrl: 'https://x.example/t' };
  const namesake = { id: 'github', name: 'GitHub', upstream: 'https://x.example/mcp' };
  writeFileSync(
    path.join(folder, 'connector-gateway.json'),
    JSON.stringify([{ ...namesake, oauth: { ...oauth, clientId: 'x' } }]),
  );
  const { markets, asUser, runtime, scope } = await startTestMarkets(
    await startTestBackend({ folder }),
  );
  const { installs, lists } = markets;
  await asUser(() => lists.listPublicConnectorCatalog({ keyword: 'github' }));
  const [known, other] = ['connector.github', 'gateway.github'].map((marketResourceId) => ({
    serverId: 'github',
    marketResourceId,
  }));
  const [shown, hidden] = await Promise.all(
    [known!, other!].map((offer) => asUser(() => installs.readOffer(offer))),
  );
  const install = (shownDigest: string) =>
    asUser(() => installs.installOffer(other!, { shownDigest }));
  await expect(install(shown!.digest)).rejects.toThrow('MCP_MARKET_REGISTRY_CHANGED');
  await install(hidden!.digest);
  const { config } = runtime.identityConnectorConfigOwner.byName(scope!, 'github')!;
  expect(config.url).toBe(hidden!.definition.defaultConfig.url);
  expect(config.url).not.toBe(shown!.definition.defaultConfig.url);
});

test('an entry that this version cannot read hides neither the others nor its own page', async () => {
  const { markets, asUser, backend } = await startTestMarkets(await startTestBackend());
  const { lists, hub, captureContext } = markets;
  const card = { id: 'connector.crm', server_key: 'crm', connector_kind: 'mcp' };
  const items = [{ ...card, connector_kind: 'hologram' }, card];
  backend.faultInjector.arrange([
    { path: hubListPath('connector'), body: { items, pagination: { max_page: 1 } } },
    { path: hubDetailPath('connector', card.id), body: { ...card, homepage_url: 'crm.example' } },
  ]);
  const { servers } = await asUser(() => lists.listPublicConnectorCatalog());
  expect(servers.map(({ id }) => id)).toEqual(['crm']);
  const detail = await asUser(() => hub.readPublicConnectorDetail(card.id, captureContext()));
  expect(detail).toMatchObject({ name: 'crm', homepageUrl: undefined });
});

test('the access policy hides the market, and a refresh then reads nothing', async () => {
  const { markets, asUser, backend, blockSources } = await startTestMarkets(
    await startTestBackend(),
  );
  const { lists, refresh, connectorMarketService } = markets;
  blockSources('market');
  const catalog = await asUser(() => lists.listPublicConnectorCatalog());
  expect(catalog).toMatchObject({ servers: [], totalSize: 0, currentPage: 1, source: 'biz' });
  await asUser(() =>
    refresh.refreshPublicConnectorMarketRegistry(connectorMarketService.getRegistryGeneration()),
  );
  const listRequests = backend.faultInjector.received.filter(
    ({ path }) => path === hubListPath('connector'),
  );
  expect(listRequests).toEqual([]);
});

test('concurrent refreshes share one, and browsing needs none', async () => {
  const { markets, asUser, backend } = await startTestMarkets(await startTestBackend());
  const refresh = (publicBrowse = false) =>
    asUser(() => markets.refresh.refreshConnectorMarketCatalog({ publicBrowse }));
  const countCatalogReads = () =>
    backend.faultInjector.received.filter(({ path }) => path.endsWith('/market.cn.json')).length;
  expect(await refresh(true)).toEqual({
    catalog: { updated: false },
    metadata: { updated: false },
  });
  expect(countCatalogReads()).toBe(0);
  const [first, second] = await Promise.all([refresh(), refresh()]);
  expect(first).toEqual({ catalog: { updated: true }, metadata: { updated: true } });
  expect(second).toBe(first);
  expect(countCatalogReads()).toBe(1);
  expect(markets.catalog.getMarketMcpServerByIdSync('notion')).toMatchObject({ name: 'Notion' });
});

test('without the hub, the static catalogue is the market', async () => {
  const { markets, asUser, state } = await startTestMarkets(await startTestBackend());
  Object.assign(state, { usesHub: false, prefersApi: false });
  const catalog = await asUser(() => markets.lists.listPublicConnectorCatalog({ keyword: '飞书' }));
  expect(catalog).toMatchObject({ source: 'legacy', cliCards: [] });
  expect(catalog.servers).toMatchObject([
    { id: 'feishu', defaultConfig: { command: 'npx' }, parameters: [{ key: 'APP_ID' }, {}] },
  ]);
});
