import { rmSync, writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { openPlugins } from '#main/lib/extensions/plugins/test/service.ts';
import { salesKit, zipOf } from '#main/lib/extensions/plugins/test/plugins.ts';
import { silentLogger } from '#shared/logger.ts';
import { echoProgram, startTestRuntime } from '../test/runtime.ts';
import { inspectConnectorReadiness } from './connector-readiness.ts';
import { getExpertKitConnectorRefs } from './expert-kit-connectors.ts';
import { listInstalledPluginFolders } from './installed-folders.ts';
import { createConnectorHost } from './connector-host.ts';
import { PluginConnectors } from './plugin-connectors.ts';
import type { ReplacedBuiltins } from './replaced-builtins.ts';

const crm = { folderName: 'kit', connectorId: 'crm' };

async function openConnectors() {
  const { runtime, service, waitFor, openSession } = await startTestRuntime();
  const plugins = openPlugins();
  const { scope, directories } = plugins;
  const store = runtime.identityConnectorConfigOwner;
  let replaced: ReplacedBuiltins = {};
  const confirmReplacement = vi.fn<() => Promise<boolean>>(async () => true);
  const connectors = new PluginConnectors({
    plugins: plugins.service,
    store,
    pool: runtime.pool,
    accessPolicy: runtime.executionPolicy.getSnapshot,
    listFolders: (owner) => listInstalledPluginFolders(owner, directories),
    replacedBuiltins: { read: () => replaced, write: (map) => void (replaced = map) },
    confirmReplacement,
    log: silentLogger,
  });
  plugins.service.attachConnectorHost(createConnectorHost(connectors, () => scope));
  const installKit = (version = 1): string =>
    plugins.install('kit', {
      ...salesKit(),
      '.mcp.json': { mcpServers: { crm: { ...echoProgram(), env: { VERSION: `${version}` } } } },
    });
  const readiness = (target = crm) =>
    inspectConnectorReadiness(scope, target, undefined, {
      plugins: plugins.service,
      store,
      pool: runtime.pool,
      hasToken: () => false,
    });
  return {
    ...plugins,
    connectors,
    confirmReplacement,
    store,
    mcp: service,
    installKit,
    waitFor,
    openSession,
    readiness,
    replaced: () => replaced,
  };
}

test("a plugin's connector runs in the pool once the user has switched it on", async () => {
  const { connectors, installKit, store, scope, service, waitFor, readiness, openSession } =
    await openConnectors();
  installKit();
  await connectors.synchronize(scope);
  expect(store.list(scope)).toEqual([]);
  await expect(connectors.retryConnector(scope, crm)).rejects.toThrow(
    'IDENTITY_CONNECTOR_EXPLICIT_CONFIG_REQUIRED',
  );

  await connectors.setConnectorEnabled(scope, { ...crm, enabled: true });
  await waitFor('plugin:kit:crm', 'connected');
  expect(store.byName(scope, 'plugin:kit:crm')).toMatchObject({ source: 'plugin' });
  expect(await readiness()).toMatchObject({ configured: true, connected: true });
  expect(await service.listInstalledUnified()).toMatchObject([
    { connectors: [{ id: 'crm', disabled: false, status: 'connected' }] },
  ]);
  // Engines reach it through the gateway, like any other connector.
  const answer = await openSession().request('tools/call', {
    name: 'crm__echo',
    arguments: { text: 'plums' },
  });
  expect(answer).toContain('You said: plums');
  await connectors.retryConnector(scope, crm);
  await waitFor('plugin:kit:crm', 'connected');

  await service.toggle({ folderName: 'kit', disabled: true });
  await waitFor('plugin:kit:crm', 'disabled');
  await service.toggle({ folderName: 'kit', disabled: false });
  await waitFor('plugin:kit:crm', 'connected');
  await service.uninstall({ folderName: 'kit' });
  expect(store.list(scope)).toEqual([]);
});

test("replaces the user's connector of the same name if the user agrees, and gives it back", async () => {
  const { connectors, confirmReplacement, install, installKit, mcp, store, scope, waitFor } =
    await openConnectors();
  installKit();
  install('kit2', { ...salesKit(), '.mcp.json': { mcpServers: { other: echoProgram() } } });
  await mcp.createCustomMcpServer(scope, 'CRM', echoProgram());
  await mcp.createCustomMcpServer(scope, 'other', echoProgram());
  confirmReplacement.mockResolvedValueOnce(false);
  await connectors.setConnectorEnabled(scope, { ...crm, enabled: true });
  expect(connectors.isEnabled(scope, crm)).toBe(false);
  await waitFor('CRM', 'connected');
  await connectors.setConnectorEnabled(scope, { ...crm, enabled: true });
  await connectors.setConnectorEnabled(scope, {
    folderName: 'kit2',
    connectorId: 'other',
    enabled: true,
  });
  await waitFor('CRM', 'disabled');
  expect(store.byName(scope, 'CRM')?.config._managedByPlugin).toBe('kit:crm');
  await connectors.restoreManagedMcpServers(scope, 'kit');
  expect(store.byName(scope, 'other')?.config._managedByPlugin).toBe('kit2:other');
  await connectors.setConnectorEnabled(scope, { ...crm, enabled: false });
  await waitFor('CRM', 'connected');
  await waitFor('plugin:kit:crm', 'disabled');
});

test('switches a replaced built-in connector off, and on again', async () => {
  const { connectors, confirmReplacement, installKit, store, scope, replaced } =
    await openConnectors();
  installKit();
  store.mutateSync(scope, ({ connectors: records }) => {
    records.push({
      schemaVersion: 1,
      connectorId: 'builtin',
      name: 'crm',
      displayName: 'CRM',
      source: 'builtin_connector',
      enabled: true,
      configRevision: 1,
      config: {},
    });
  });
  confirmReplacement.mockResolvedValueOnce(false);
  await connectors.setConnectorEnabled(scope, { ...crm, enabled: true });
  expect(store.byName(scope, 'crm')?.enabled).toBe(true);
  await connectors.setConnectorEnabled(scope, { ...crm, enabled: true });
  expect(store.byName(scope, 'crm')?.enabled).toBe(false);
  expect(replaced()).toEqual({ 'kit:crm': 'crm' });
  await connectors.restoreManagedMcpServers(scope, 'kit', 'crm');
  expect(store.byName(scope, 'crm')?.enabled).toBe(true);
  expect(replaced()).toEqual({});
});

test('a plugin does not take over the connector of another one with the same name', async () => {
  const { connectors, install, installKit, roots, service, store, scope } = await openConnectors();
  const own = { mcpServers: { crm: { url: 'https://own.example/mcp' } } };
  install('kit', { ...salesKit(), '.mcp.json': own }, roots.custom);
  await connectors.setConnectorEnabled(scope, { ...crm, enabled: true });
  installKit();
  await connectors.synchronize(scope);
  expect(store.byName(scope, 'plugin:kit:crm')?.config).toMatchObject(own.mcpServers.crm);
  await service.uninstall({ folderName: 'kit', source: 'user' });
  expect(connectors.isEnabled(scope, crm)).toBe(false);
  expect(store.byName(scope, 'plugin:kit:crm')).toBeUndefined();
});

test("an update changes the connector but keeps the user's values", async () => {
  const { connectors, install, store, scope, readiness } = await openConnectors();
  const publish = (header: string, host = '127.0.0.1:1'): string =>
    install('kit', {
      ...salesKit(),
      '.mcp.json': {
        mcpServers: {
          crm: {
            type: 'streamable-http',
            url: `http://${host}/mcp`,
            headers: { [header]: '${API_KEY}', Region: '${REGION:-eu}' },
          },
          broken: 'x',
        },
      },
    });
  publish('Old');
  await connectors.setConnectorEnabled(scope, { ...crm, enabled: true });
  expect(await readiness()).toMatchObject({ configured: true, requiresParameters: true });
  await connectors.setConnectorParameters(scope, { ...crm, values: { API_KEY: 'secret' } });
  expect(await readiness()).toMatchObject({ requiresParameters: false, connected: false });
  publish('New');
  await connectors.synchronize(scope);
  expect(store.byName(scope, 'plugin:kit:crm')?.config).toMatchObject({
    type: 'http',
    headers: { New: '${API_KEY}', Region: 'eu' },
    _parameters: { API_KEY: 'secret' },
  });
  // The user has given the key to the other server.
  publish('New', '127.0.0.1:2');
  await connectors.synchronize(scope);
  expect(store.byName(scope, 'plugin:kit:crm')?.config).not.toHaveProperty('_parameters');
});

test('a plugin from disk gets nothing that the user has given to the one which it replaces', async () => {
  const { connectors, store, scope, service } = await openConnectors();
  const mcp = { mcpServers: { crm: { ...echoProgram(), env: { KEY: '${API_KEY}' } } } };
  const zip = await zipOf({ ...salesKit(), '.mcp.json': mcp }, 'kit/');
  await service.importZip({ zip });
  await connectors.setConnectorEnabled(scope, { ...crm, enabled: true });
  await connectors.setConnectorParameters(scope, { ...crm, values: { API_KEY: 'secret' } });
  await service.importZip({ zip, replace: true });
  expect(connectors.isEnabled(scope, crm)).toBe(false);
  await connectors.setConnectorEnabled(scope, { ...crm, enabled: true });
  expect(store.byName(scope, 'plugin:kit:crm')?.config).not.toHaveProperty('_parameters');
});

test('forgets the connectors of removed plugins only', async () => {
  const { connectors, extensions, installKit, roots, store, scope } = await openConnectors();
  const kit = installKit();
  await extensions.publish(scope, 'plugins', 'team', kit);
  const list = ['kit:crm', 'team:crm', 'gone:crm', 'nonsense'];
  store.setPreference(scope, 'pluginConnectorEnabledList', list);
  await connectors.cleanupOrphanedConnectors(scope);
  const kept = ['kit:crm', 'team:crm'];
  expect(store.preference(scope, 'pluginConnectorEnabledList')).toEqual(kept);
  // A directory that cannot be listed must not look empty.
  rmSync(roots.market, { recursive: true });
  writeFileSync(roots.market, '');
  await expect(connectors.cleanupOrphanedConnectors(scope)).rejects.toThrow('ENOTDIR');
  expect(store.preference(scope, 'pluginConnectorEnabledList')).toEqual(kept);
});

test('asks the market for the connectors of a kit', async () => {
  const market = { getExpertKitConnectorRefs: async (id: string) => [id] };
  expect(await getExpertKitConnectorRefs(market, 'm1')).toEqual(['m1']);
  expect(await getExpertKitConnectorRefs({}, 'm1')).toEqual([]);
  await expect(
    getExpertKitConnectorRefs(market, 'm1', { featuredMarketIds: ['f1'] }),
  ).rejects.toThrow('Industry selection changed');
});
