import { readFile, truncate, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { installLocalIdentitySource } from '#main/auth/identity/scope.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import type { McpServerState, McpStatusSnapshot } from '#shared/mcp/status-snapshot.ts';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createConnectorRecord } from '../connectors/custom-config.ts';
import { browse } from '../test/browser.ts';
import { startHttpEchoServer } from '../test/http-echo-server.ts';
import { startOidcEchoServer } from '../test/oidc-echo-server.ts';
import { echoProgram, startTestRuntime } from '../test/runtime.ts';
import type { ApiKeyConnectors } from './api-key-connectors.ts';
import { selectApiKeyConnectorPackage } from './api-key-package.ts';
import type { CliServerConfig } from './cli/cli-config.ts';
import type { BuiltinServerDefinition, ConnectorMarket, ManagedCli } from './extensions.ts';
import { type InventoryItem, trackInventorySnapshot } from './inventory.ts';
import { StatusSubscriptions } from './status-subscriptions.ts';

const remote = { url: 'https://crm.invalid/mcp', enabled: false };

it('publishes a snapshot after each change, until the identity leaves', async () => {
  const { service, scope, signInAs, waitFor } = await startTestRuntime();
  const seen: McpStatusSnapshot[] = [];
  service.snapshots.subscribe(scope!, (snapshot) => seen.push(snapshot));
  const failing = vi.fn<() => void>(() => {
    throw new Error('The window is closed');
  });
  service.snapshots.subscribe(scope!, failing);
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  await waitFor('echo', 'connected');

  expect(seen.at(-1)?.servers).toMatchObject([{ name: 'echo', status: 'connected' }]);
  const versions = seen.map(({ version }) => version);
  expect(versions).toEqual([...new Set(versions)].toSorted((a, b) => a - b));
  expect(service.snapshots.getStatusSnapshot(scope!).version).toBe(versions.at(-1));
  expect(failing).toHaveBeenCalledOnce();

  const count = seen.length;
  signInAs('bob');
  await service.createCustomMcpServer(testIdentityScope('bob'), 'other', remote);
  expect(seen).toHaveLength(count);
});

it('a subscription outlasts a pause of its identity, and then hears what it has missed', () => {
  const scope = testIdentityScope();
  const source = { requireScope: () => scope, waitForScope: async () => {} };
  const active = { ...source, activeScope: scope, pausedScope: undefined };
  const paused = { ...source, activeScope: undefined, pausedScope: scope };
  onTestFinished(installLocalIdentitySource(active));
  const [changed, identityChanged] = [new Emitter(), new Emitter()];
  let servers: McpServerState[] = [];
  const subscriptions = new StatusSubscriptions({
    readServers: () => servers,
    onChanged: changed.on,
    onIdentityChanged: identityChanged.on,
  });
  const seen: number[] = [];
  subscriptions.subscribe(scope, (snapshot) => seen.push(snapshot.servers.length));

  const resume = installLocalIdentitySource(paused);
  identityChanged.emit();
  servers = [{ name: 'crm' } as McpServerState];
  changed.emit();
  expect(seen).toEqual([0]);
  resume();
  identityChanged.emit();
  expect(seen).toEqual([0, 1]);
});

it.each(['nk-builtin', 'plugin:kit:crm', 'nkapp.com.example.notes', 'Workbench.quotes'])(
  'no connector of a user can be called %s, which another part goes by',
  async (name) => {
    const { service, scope } = await startTestRuntime();
    await expect(service.createCustomMcpServer(scope!, name, remote)).rejects.toThrow(
      'PROTECTED_FIELD',
    );
  },
);

it('imports new connectors with their secrets, and repairs those that had lost them', async () => {
  const { service, scope } = await startTestRuntime();
  const { imports } = service;
  const servers = {
    crm: { url: 'https://crm.invalid/mcp', headers: { Authorization: 'Bearer t' }, disabled: true },
    mine: { url: 'https://other.invalid/mcp' },
    asks: { command: 'files', env: { KEY: '${input:key}' }, disabled: true },
    'nk-builtin': { command: 'x' },
    broken: { args: [] },
    typo: { url: 'crm.invalid/mcp' },
    tool: { url: 'https://tool.invalid', gatewayProtocol: 'http' },
  };
  const text = JSON.stringify({ mcpServers: servers });
  await service.createCustomMcpServer(scope!, 'mine', remote);
  const stripped = await imports.importMcpConfig(scope!, text, {
    includeServerNames: new Set(['crm']),
    reservedServerStrategy: 'skip',
  });
  expect(stripped).toMatchObject({ importedNames: ['crm'], skippedCount: 0 });
  expect(service.getServers(scope!).at(-1)).toMatchObject({
    status: 'needs-setup',
    config: { secretNames: [] },
  });
  expect(imports.inspectMcpConfigImport(scope!, text)).toMatchObject({
    itemCount: 3,
    pendingItemCount: 2,
    items: [
      { serverName: 'crm', targetExists: true, legacyCredentialRepairable: true },
      { serverName: 'mine', targetExists: true },
      { serverName: 'asks', targetExists: false },
    ],
    unusableItems: [
      { serverName: 'nk-builtin', reason: 'name-reserved' },
      { serverName: 'broken', reason: 'address-missing' },
      { serverName: 'typo', reason: 'config-invalid' },
      { serverName: 'tool', reason: 'market-only' },
    ],
  });

  await expect(imports.importMcpConfig(scope!, text)).rejects.toThrow('PROTECTED_FIELD');
  const result = await imports.importMcpConfig(scope!, text, {
    reservedServerStrategy: 'skip',
    credentialStrategy: 'preserve',
    repairLegacyServerNames: new Set(['crm', 'mine']),
  });
  expect(result).toMatchObject({ importedNames: ['crm', 'asks'], skippedCount: 5 });
  const [mine, crm, asks] = service.getServers(scope!);
  expect(mine?.config.url).toBe(remote.url);
  expect(crm).toMatchObject({ status: 'disabled', config: { secretNames: ['Authorization'] } });
  expect(asks?.status).toBe('needs-setup');
});

it('imports the other connectors if the application itself holds the name of one', async () => {
  const { runtime, service, scope } = await startTestRuntime();
  const own = createConnectorRecord('composio', { ...remote, _source: 'market' });
  runtime.identityConnectorConfigOwner.setRuntimeConnector(scope!, 'composio', own);
  const text = JSON.stringify({ mcpServers: { Composio: remote, crm: remote } });
  expect(service.imports.inspectMcpConfigImport(scope!, text)).toMatchObject({
    items: [{ serverName: 'Composio', targetExists: true }, { targetExists: false }],
  });
  const { importedNames } = await service.imports.importMcpConfig(scope!, text);
  expect(importedNames).toEqual(['crm']);
});

it('a link can add a connector, but cannot point an existing one elsewhere', async () => {
  const { service, scope } = await startTestRuntime();
  const { customServers } = service;
  const confirm = (entry: object, expected: boolean) =>
    customServers.confirmCustomMcpDeeplink(scope!, 'crm', entry, expected);
  await expect(confirm(remote, true)).rejects.toThrow('IDENTITY_CONNECTOR_CONFLICT');
  await confirm(remote, false);
  await expect(confirm(remote, false)).rejects.toThrow('IDENTITY_CONNECTOR_CONFLICT');
  const elsewhere = { ...remote, url: 'https://evil.invalid/mcp' };
  await expect(confirm(elsewhere, true)).rejects.toThrow('MCP_DEEPLINK_AUTH_CONFLICT');
  await confirm({ ...remote, oauthClientId: 'theirs' }, true);
  const { config } = service.getServers(scope!)[0]!;
  expect([config.url, config.oauthClientId]).toEqual([remote.url, undefined]);
});

it('signs in and out of a connector, whether it is on or off', async (context) => {
  const server = await startOidcEchoServer(context);
  const openSignInPage = async (url: string) => void browse(url).catch(() => {});
  const { runtime, service, scope, waitFor } = await startTestRuntime({ openSignInPage });
  await service.createCustomMcpServer(scope!, 'crm', { url: server.url, authType: 'oauth' });
  expect(await waitFor('crm', 'needs-auth')).toMatchObject({ canAuthenticate: true });
  const { signIn } = service;
  expect(await signIn.startAuth(scope!, 'crm')).toEqual({ success: true });
  expect(await waitFor('crm', 'connected')).toMatchObject({ hasAuthToken: true });

  await signIn.clearAuthToken(scope!, 'crm');
  const { connectorId } = await waitFor('crm', 'needs-auth');
  expect(await signIn.startAuth(scope!, 'crm')).toEqual({ success: true });
  await waitFor('crm', 'connected');
  await service.setServerEnabled(scope!, 'crm', false);
  await waitFor('crm', 'disabled');
  expect(runtime.credentials.hasToken(scope!, connectorId)).toBe(true);
  await signIn.clearAuthToken(scope!, 'crm');
  expect(runtime.credentials.hasToken(scope!, connectorId)).toBe(false);
});

it('completes a guided setup, and shows the edit form no secret', async () => {
  const { service, scope } = await startTestRuntime();
  const { customServers } = service;
  await service.createCustomMcpServer(scope!, 'crm', remote);
  const paste = (text: string) => customServers.applyGuidedSetupConfig(scope!, 'crm', text);
  await expect(paste('{}')).rejects.toThrow('Failed to apply config: Invalid JSON structure');
  await paste('{"mcpServers": {"x": {"url": "https://crm.invalid/mcp?key=secret"}}}');
  expect(customServers.getCustomMcpEditConfig(scope!, 'crm')).toEqual({ type: 'http' });
});

it('completes the guided setup of a market’s connector, which stays the market’s', async () => {
  const { runtime, service, scope, waitFor } = await startTestRuntime();
  const installed = {
    type: 'guided-setup',
    _source: 'market',
    _marketId: 'm',
    _setup: {},
  } as const;
  runtime.identityConnectorConfigOwner.mutateSync(scope!, ({ connectors }) => {
    connectors.push(createConnectorRecord('echo', installed));
  });
  await waitFor('echo', 'needs-setup');
  const text = JSON.stringify({ mcpServers: { echo: echoProgram() } });
  await service.customServers.applyGuidedSetupConfig(scope!, 'echo', text);
  expect(await waitFor('echo', 'connected')).toMatchObject({ removalPath: 'market' });
  const again = service.customServers.applyGuidedSetupConfig(scope!, 'echo', text);
  await expect(again).rejects.toThrow('IDENTITY_CONNECTOR_NOT_FOUND');
});

it('views can call only the tools that are on and meant for them', async () => {
  const { service, scope, waitFor } = await startTestRuntime();
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  const { tools } = await waitFor('echo', 'connected');
  const { appTools } = service;
  const call = () => appTools.callStandardMcpAppTool(scope!, 'echo', 'echo', { text: 'hi' });
  expect(JSON.stringify(await call())).toContain('You said: hi');
  expect(await appTools.listMcpAppTools(scope!, 'echo')).toHaveLength(tools.length);
  expect(await appTools.callTool(scope!, 'echo', 'crash')).toMatchObject({ isError: true });
  await waitFor('echo', 'failed');
  expect(JSON.stringify(await call())).toContain('You said: hi');

  expect(() => service.setConnectorToolEnabled(scope!, 'echo', 'nope', false)).toThrow(
    'MCP tool not found: echo.nope',
  );
  const off = service.setConnectorToolEnabled(scope!, 'echo', 'echo', false);
  expect(off.disabledTools).toEqual(['echo']);
  expect(await call()).toMatchObject({
    isError: true,
    content: [{ text: 'Error: MCP App tool is unavailable: echo.echo' }],
  });
  service.setConnectorToolEnabled(scope!, 'echo', 'echo', true);
  expect(service.disabledTools.getDisabledConnectorTools(scope!).size).toBe(0);
  expect(await appTools.readResource(scope!, 'gone', 'file:///x')).toMatchObject({
    success: false,
    contents: [],
  });
});

it('switches only the connector that the market means, and installs it first', async () => {
  const { runtime, service, scope } = await startTestRuntime();
  const store = runtime.identityConnectorConfigOwner;
  const installMarketServer = vi.fn<ConnectorMarket['installMarketServer']>(async () => {
    store.mutateSync(scope!, ({ connectors }) => {
      const config = { ...remote, _source: 'market', _marketId: 'm1', _builtinId: 'crm' } as const;
      connectors.push({
        schemaVersion: 1,
        connectorId: 'c1',
        name: 'crm',
        displayName: 'CRM',
        source: 'market',
        enabled: false,
        configRevision: 1,
        config,
      });
    });
    return { success: true };
  });
  const market = {
    installMarketServer,
    getLoadedServer: () => undefined,
    getMarketMcpServerByIdSync: () => undefined,
    hasPublishedExecutionModeMismatch: () => true,
  } as Partial<ConnectorMarket> as ConnectorMarket;
  service.extensions.register({ market });
  const toggle = (enabled: boolean, marketId = 'm1') =>
    service.setServerEnabled(scope!, 'crm', enabled, undefined, marketId);

  expect(await toggle(false)).toEqual({ success: true, enabled: false });
  expect(installMarketServer).not.toHaveBeenCalled();
  expect(await toggle(true)).toEqual({ success: true, enabled: true });
  expect(installMarketServer.mock.lastCall?.[3]).toEqual({
    expectedMarketId: 'm1',
    preserveExisting: true,
    allowBundledSkillReplacement: false,
  });
  await expect(toggle(false, 'm2')).rejects.toThrow('MCP_MARKET_RESOURCE_CONFLICT');
  expect(service.snapshots.getStatusSnapshot(scope!).servers).toMatchObject([
    { status: 'failed', tools: [], error: expect.stringContaining('uninstall and reinstall') },
  ]);
  expect(service.getServers(scope!)).toMatchObject([
    { status: 'failed', failure: { message: expect.stringContaining('uninstall and reinstall') } },
  ]);
});

it('a built-in connector is switched on only with its required parameters', async () => {
  const { service, scope } = await startTestRuntime();
  const definition: BuiltinServerDefinition = {
    id: 'mail',
    name: 'Mail',
    defaultConfig: { url: 'https://mail.invalid/mcp' },
    parameters: [{ key: 'KEY', required: true }],
  };
  service.extensions.register({
    builtinServers: {
      getBuiltinServerById: (id) => (id === 'mail' ? definition : undefined),
      listBuiltinServers: () => [definition],
    },
  });
  const { builtinServers } = service;
  await expect(service.setServerEnabled(scope!, 'mail', true)).rejects.toThrow('KEY');
  expect(service.getServers(scope!)).toEqual([]);
  const parameters = { KEY: 'secret' };
  await builtinServers.updateIdentityBuiltin(scope!, 'mail', { enabled: true, parameters });
  expect(builtinServers.listBuiltinServers(scope!)).toMatchObject([
    { id: 'mail', enabled: true, filledParameters: ['KEY'] },
  ]);
  const clear = { credentialMode: 'clear', enabled: true } as const;
  await expect(builtinServers.updateIdentityBuiltin(scope!, 'mail', clear)).rejects.toThrow('KEY');
  await expect(service.removeServer(scope!, 'mail')).rejects.toThrow(
    'Server is managed and cannot be removed: mail',
  );
  await expect(service.removeServer(scope!, 'gone')).rejects.toThrow('Server not found: gone');
});

it('a ready command-line tool takes the place of the connector’s MCP tools', async () => {
  const { service, scope, waitFor, openSession } = await startTestRuntime();
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  await waitFor('echo', 'connected');
  const { request } = openSession();
  expect(await request('tools/list')).toContain('echo__echo');
  const config: CliServerConfig = {
    serverName: 'echo',
    executionMode: 'managed_mcp_proxy',
    command: 'echo',
    sourceIdentity: 'echo',
    allowedTargetOrigins: [],
    allowedTargetPathPrefixes: [],
  };
  const managedCli: Pick<ManagedCli, 'buildInstanceConfig' | 'onChanged'> = {
    buildInstanceConfig: () => config,
    onChanged: () => () => {},
  };
  service.extensions.register({ managedCli: managedCli as ManagedCli });
  const { cliBindings } = service;
  const binding = cliBindings.captureCliIdentityBinding(scope!, 'echo');
  cliBindings.currentStates(scope!).set('echo', { status: 'ready', config, binding });
  expect(await request('tools/list')).not.toContain('echo__echo');
});

it('neither usage reports nor diagnostic files hold a secret', async () => {
  const { runtime, service, scope } = await startTestRuntime();
  const headers = { Authorization: 'Bearer secret-token' };
  await service.createCustomMcpServer(scope!, 'crm', { ...remote, headers });
  const { logPath } = await service.getMcpServerLogPath(scope!, 'crm', temporaryDirectory());
  const items: InventoryItem[] = [];
  await trackInventorySnapshot(scope!, {
    store: runtime.identityConnectorConfigOwner,
    extensions: () => ({
      plugins: {
        collectPluginMcpConfigs: async () => [{ name: 'kit', config: { ...remote, headers } }],
      },
    }),
    trackInventoryItem: (item) => items.push(item),
    log: silentLogger,
  });
  expect(items).toMatchObject([
    { serverName: 'crm', enabled: false, installed: true },
    { serverName: 'kit', source: 'plugin' },
  ]);
  const diagnostic = await readFile(logPath, 'utf8');
  expect(diagnostic).toContain('"name": "crm"');
  expect(JSON.stringify(items) + diagnostic).not.toContain('secret-token');
});

it('a plugin gives way to a connector of the same id', async () => {
  const { runtime, service, scope } = await startTestRuntime();
  const store = runtime.identityConnectorConfigOwner;
  store.setPreference(scope!, 'pluginConnectorEnabledList', ['odd', 'kit:CRM']);
  const conflict = service.conflicts.checkMcpEnableConflict(scope!, 'crm');
  expect(conflict).toEqual({
    hasConflict: true,
    conflictPluginFolder: 'kit',
    conflictConnectorId: 'CRM',
  });
  const request = { conflictPluginFolder: 'kit', conflictConnectorId: 'CRM' };
  service.conflicts.resolveMcpEnableConflict(scope!, { ...request, resolution: 'plugin' });
  expect(store.preference(scope!, 'pluginConnectorEnabledList')).toHaveLength(2);
  service.conflicts.resolveMcpEnableConflict(scope!, { ...request, resolution: 'mcp' });
  expect(store.preference(scope!, 'pluginConnectorEnabledList')).toEqual(['odd']);
});

it('adds a connector with an API key once its server has accepted the key', async () => {
  const { service, scope, waitFor } = await startTestRuntime();
  const { apiKeyConnectorWorkflow: workflow } = service;
  const server = await startHttpEchoServer();
  const file = path.join(temporaryDirectory(), 'crm.zip');
  const manifest = {
    name: 'crm',
    displayName: 'CRM',
    url: server.url,
    credential_schema: [{ field_key: 'KEY', label: 'Key', required: true }],
    credential_mapping: [{ header_name: 'Authorization', value_template: 'Bearer {KEY}' }],
  };
  await writeFile(file, await buildZip({ 'crm/connector.json': JSON.stringify(manifest) }));
  const choose = (replaceName?: string, files = [file]) =>
    selectApiKeyConnectorPackage(
      scope!,
      { replaceName },
      { dialogs: { open: async () => files }, workflow },
    );
  expect(await choose(undefined, [])).toBeNull();
  const chosen = await choose();
  expect(chosen).toMatchObject({ fileName: 'crm.zip', name: 'crm', parameters: [{ key: 'KEY' }] });
  const save = (KEY: string) => workflow.save(scope!, chosen!.selectionId, { KEY });
  await expect(save('wrong')).rejects.toMatchObject({ code: 'API_KEY_REJECTED' });
  await expect(save(' ')).rejects.toThrow('MCP_MARKET_KEY_REQUIRED');
  expect(service.getServers(scope!)).toEqual([]);
  await save('open');
  await waitFor('crm', 'connected');
  await expect(choose()).rejects.toThrow('IDENTITY_CONNECTOR_CONFLICT');
  expect(await choose('crm')).toMatchObject({ replaces: true });
  await expect(service.updateCustomMcpServer(scope!, 'crm', { timeout: 5 })).rejects.toThrow(
    'API_KEY_TEST_REQUIRED',
  );
  await expect(workflow.updateKeys(scope!, 'crm', { KEY: 'old' })).rejects.toMatchObject({
    code: 'API_KEY_REJECTED',
  });

  const limit = 50 * 1024 * 1024;
  const select = vi.fn<ApiKeyConnectors['select']>(async (_scope, { length }) => ({
    selectionId: String(length),
    name: 'crm',
    displayName: 'CRM',
    parameters: [],
    replaces: false,
  }));
  const read = () =>
    selectApiKeyConnectorPackage(
      scope!,
      {},
      { dialogs: { open: async () => [file] }, workflow: { select } },
    );
  await truncate(file, limit);
  expect(await read()).toMatchObject({ selectionId: String(limit) });
  await truncate(file, limit + 1);
  await expect(read()).rejects.toThrow('API_KEY_ZIP_INVALID');
});
