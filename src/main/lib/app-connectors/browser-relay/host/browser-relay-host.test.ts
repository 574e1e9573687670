import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { Worker } from 'node:worker_threads';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createConnectorAccessPolicySnapshot } from '#main/lib/mcp/access/access-policy.ts';
import { ConnectorLifecycle } from '#main/lib/mcp/lifecycle/connector-lifecycle.ts';
import { McpClientPool } from '#main/lib/mcp/servers/client-pool.ts';
import { openStore } from '#main/lib/mcp/test/store.ts';
import { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { browserConnectorName } from '#shared/app-connectors/browser-relay.ts';
import { CodedError } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import type { BrowserToolTarget } from '#shared/messages/browser-tabs.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { MessagePortTransport } from '../runtime/message-port-transport.ts';
import { guardSelectedTabs } from '../selected-tab-guard.ts';
import { deploymentMetadata, FakeExtension } from '../test/fake-extension.ts';
import { buildAppInfoSnapshot } from './app-info.ts';
import type { BrowserAgent } from './browser-agent.ts';
import { BrowserRelayHost, type BrowserRelayHostDeps } from './browser-relay-host.ts';
import { BrowserPoolEntry } from './pool-entry.ts';
import { RelayFiles } from './relay-files.ts';
import { createInProcessTransport } from './relay-worker.ts';
import { logRelayToggleFailure } from './toggle-failure.ts';

const script = path.resolve(`node_modules/.cache/browser-relay-worker-${process.pid}.mjs`);

beforeAll(async () => {
  const entryPoints = [path.join(import.meta.dirname, '../runtime/browser-relay-worker.ts')];
  const banner = {
    js: `import { createRequire as requireFor } from 'node:module'; const require = requireFor(import.meta.url);`,
  };
  await build({
    entryPoints,
    outfile: script,
    bundle: true,
    platform: 'node',
    format: 'esm',
    banner,
  });
});

afterAll(() => rmSync(script));

function createHost(changes: Partial<BrowserRelayHostDeps> = {}) {
  openTestDatabase();
  onTestFinished(installTestIdentity('ann'));
  const userData = temporaryDirectory();
  writeFileSync(path.join(userData, 'deployment.json'), deploymentMetadata);
  const policy = { mode: 'allow_all' as const, blockedIds: [] as string[] };
  const { store } = openStore();
  const pool = new McpClientPool({
    store,
    accessPolicy: () => createConnectorAccessPolicySnapshot({ mode: 'allow_all' }),
    fetch: globalThis.fetch as never,
    watchdog: new OrphanWatchdog(),
    workingDirectory: () => userData,
    log: silentLogger,
  });
  const files = new RelayFiles({
    getUserDataPath: () => userData,
    getAppName: () => 'NuvikWork',
    log: silentLogger,
  });
  const workers: Worker[] = [];
  const selected = {
    bind: vi.fn<(target: BrowserToolTarget) => BrowserToolTarget>((target) => ({
      ...target,
      expectedOrigin: 'https://a.test',
    })),
  };
  const host = new BrowserRelayHost({
    getAgent: () => undefined,
    async createLink(nativePipePath) {
      const worker = new Worker(script, {
        workerData: { nativePipePath, extensionDirectory: userData },
      });
      workers.push(worker);
      return { transport: new MessagePortTransport(worker) };
    },
    entry: new BrowserPoolEntry({
      store,
      pool,
      accessPolicy: () => createConnectorAccessPolicySnapshot(policy),
    }),
    files,
    lifecycle: new ConnectorLifecycle(),
    deploy: async () => {},
    buildAppInfo: () => ({}),
    guardCall: (call) => guardSelectedTabs((id) => (id === 'chat' ? selected : undefined), call),
    openTabInTask: async ({ title }) => ({ ok: title === 'Plums' }),
    registerShutdown: () => {},
    log: silentLogger,
    ...changes,
  });
  const scope = testIdentityScope('ann');
  const asAnn = <Result>(work: () => Result): Result => runWithChatIdentityScope(scope, work);
  onTestFinished(() => host.deactivateForIdentity());
  const connect = async () => {
    const { port } = await asAnn(() => host.getExtensionRelayStatus());
    const extension = await FakeExtension.connect(port);
    const inputSchema = { type: 'object', properties: { tabId: { type: 'integer' } } };
    const annotations = { readOnlyHint: true };
    extension.answers['tools/discover'] = () => ({
      tools: ['read_page', 'click'].map((name) => ({ name, inputSchema, annotations })),
    });
    await eventually(() => pool.get(scope, browserConnectorName)?.tools.length).toBe(2);
    return extension;
  };
  const findClient = () => pool.get(scope, browserConnectorName);
  return { host, files, pool, policy, workers, selected, asAnn, connect, findClient };
}

it("gives agents the browser's tools until the user switches the connector off", async () => {
  const { host, files, selected, asAnn, connect, findClient } = createHost();
  expect(await asAnn(() => host.getExtensionRelayStatus())).toMatchObject({
    enabled: false,
    installed: false,
    ready: false,
  });
  expect(await asAnn(() => host.setActiveBrowserClient('x'))).toBe(false);
  expect(existsSync(files.getRelayPortFilePath())).toBe(false);

  await asAnn(() => host.enableExtensionRelay());
  const { port } = await asAnn(() => host.getExtensionRelayStatus());
  const portFile = JSON.parse(readFileSync(files.getRelayPortFilePath(), 'utf8')) as object;
  expect(portFile).toMatchObject({ port, pid: process.pid });
  const extension = await connect();
  const client = findClient()!;
  // The extension cannot free its own tools from the user's approval.
  const readOnly = client.tools.filter(({ annotations }) => annotations?.readOnlyHint);
  expect(readOnly.map(({ name }) => name)).toEqual(['read_page']);
  extension.answers['tools/invoke'] = ({ arguments: input }) => ({
    content: [{ type: 'text', text: JSON.stringify(input) }],
  });
  const { signal } = new AbortController();
  const claimed = { tabId: 4, expectedOrigin: 'https://claimed.test' };
  const call = async (subChatId?: string) =>
    JSON.stringify(await client.callTool('read_page', claimed, signal, { subChatId }));
  expect(await call('chat')).toContain('https://a.test');
  expect(await call()).not.toContain('claimed');
  selected.bind.mockImplementation(() => {
    throw new Error('Reselect the page to verify its site.');
  });
  expect(await call('chat')).toContain('Reselect the page');

  extension.send({
    id: 9,
    method: 'tabs/openInChat',
    params: { tab: { tabId: 4, title: 'Plums', url: 'https://a.test' } },
  });
  await eventually(() => extension.received.at(-1)).toMatchObject({ id: 9, result: { ok: true } });

  await asAnn(() => host.disableExtensionRelay());
  expect(findClient()?.status).not.toBe('connected');
  expect(existsSync(files.getRelayPortFilePath())).toBe(false);
  expect(await asAnn(() => host.getExtensionRelayStatus())).toMatchObject({
    running: false,
    enabled: false,
  });
});

it('replaces a runtime that has crashed', async () => {
  const { host, workers, asAnn, connect, findClient } = createHost();
  await asAnn(() => host.enableExtensionRelay());
  await connect();
  const { signal } = new AbortController();
  const running = findClient()!.callTool('click', { tabId: 1 }, signal);
  const [failure] = await Promise.all([
    running.catch((error: unknown) => error),
    workers[0]!.terminate(),
  ]);
  expect(failure).toBeInstanceOf(Error);
  await eventually(async () => {
    const { running: isRunning } = await asAnn(() => host.getExtensionRelayStatus());
    return isRunning && workers.length;
  }).toBe(2);
  await connect();
});

it('says why the relay could not start, until it can', async () => {
  let isBroken = false;
  const { host, asAnn } = createHost({
    async createLink(pipe) {
      if (isBroken) throw new Error('Out of memory');
      return createInProcessTransport(undefined, silentLogger, pipe);
    },
  });
  const status = () => asAnn(() => host.getExtensionRelayStatus());
  await asAnn(() => host.enableExtensionRelay());
  await host.deactivateForIdentity();
  isBroken = true;
  await expect(asAnn(() => host.activateForIdentity())).rejects.toThrow('Out of memory');
  expect(await status()).toMatchObject({ running: false, startFailure: 'Out of memory' });
  isBroken = false;
  await asAnn(() => host.refreshExtensionRelay());
  expect(await status()).toMatchObject({ running: true });
  expect(await status()).not.toHaveProperty('startFailure');
});

it('can be switched on again after a runtime that has reported an error while it ended', async () => {
  let hasError = true;
  const { host, asAnn } = createHost({
    async createLink(pipe) {
      const link = await createInProcessTransport(undefined, silentLogger, pipe);
      const close = link.transport.close.bind(link.transport);
      link.transport.close = async () => {
        await close();
        if (hasError) throw new Error('The thread did not answer');
      };
      return link;
    },
  });
  await asAnn(() => host.enableExtensionRelay());
  await expect(asAnn(() => host.disableExtensionRelay())).rejects.toThrow(
    'BROWSER_RELAY_CLOSE_FAILED',
  );
  hasError = false;
  await asAnn(() => host.enableExtensionRelay());
  expect(await asAnn(() => host.getExtensionRelayStatus())).toMatchObject({ running: true });
});

it('stays off while the policy of the account forbids it', async () => {
  const { host, policy, asAnn } = createHost();
  await asAnn(() => host.enableExtensionRelay());
  policy.blockedIds = [browserConnectorName];
  await asAnn(() => host.reconcileAccess());
  await expect(asAnn(() => host.refreshExtensionRelay())).rejects.toMatchObject({
    code: 'BROWSER_RELAY_NOT_ALLOWED',
  });
  const status = () => asAnn(() => host.getExtensionRelayStatus());
  expect(await status()).toMatchObject({ running: false, enabled: true });
  policy.blockedIds = [];
  await asAnn(() => host.reconcileAccess());
  expect(await status()).toMatchObject({ running: true });
});

it('refuses an answer that comes after the identity has changed', async () => {
  const { host, asAnn, connect } = createHost();
  await asAnn(() => host.enableExtensionRelay());
  const extension = await connect();
  let signOut = (): void => {};
  extension.answers['tabs/list'] = () => {
    signOut = installTestIdentity('bob');
    return { tabs: [{ tabId: 1, url: 'https://a.test' }] };
  };
  onTestFinished(() => signOut());
  await expect(asAnn(() => host.listBrowserTabs())).rejects.toThrow(
    'IDENTITY_PROVIDER_INSTANCE_STALE',
  );
});

it("offers the tools of the system's browser agent in place of the extension", async () => {
  const state = { enabled: true, authorized: true };
  const tool = { name: 'run_automation', inputSchema: { type: 'object' as const } };
  const agent: BrowserAgent = {
    isBrowserAgentConnectorMode: () => true,
    getBrowserAgentConnectorState: async () => state,
    getBrowserAgentLifecycleId: () => 'agent',
    enableBrowserAgentConnector: async () => {},
    disableBrowserAgentConnector: async () => {},
    uninstallBrowserAgentConnector: async () => {},
    toolProvider: {
      listTools: () => [tool],
      callTool: async () => ({ content: [{ type: 'text', text: 'Done' }] }),
    },
  };
  const lifecycle = new ConnectorLifecycle();
  const { host, asAnn, findClient } = createHost({
    lifecycle,
    getAgent: () => agent,
    createLink: async (pipe, used) =>
      createInProcessTransport(used?.toolProvider, silentLogger, pipe),
  });
  asAnn(() => lifecycle.markConnectorInstalled('agent'));
  await asAnn(() => host.activateForIdentity());
  await eventually(() => findClient()?.tools.map(({ name }) => name)).toEqual(['run_automation']);
  state.enabled = false;
  asAnn(() => host.refreshBrowserConnectorTools());
  await eventually(() => findClient()?.status).not.toBe('connected');
  expect(await asAnn(() => host.getExtensionRelayStatus())).toMatchObject({ mode: 'agent' });
});

it('tells extensions what the application can do', () => {
  const info = buildAppInfoSnapshot({
    appName: 'NuvikWork',
    version: '1.2.3',
    commitId: '0123456789'.repeat(4),
    deployment: undefined,
    user: null,
  });
  expect(info).toMatchObject({ commitHash: '01234567', user: null });
  expect(info.relayCapabilities).toHaveLength(7);
  expect(info).not.toHaveProperty('browserConnectorVersion');
});

it.each([
  [Object.assign(new Error('/home/me'), { code: 'EACCES', syscall: 'open' }), 'EACCES', 'open'],
  [
    Object.assign(new Error('/home/me'), { code: 'EWEIRD', syscall: 'spawn' }),
    'UNKNOWN',
    undefined,
  ],
  [Object.assign(new Error('x'), { code: -3 }), -3, undefined],
  [
    new CodedError('IDENTITY_PROVIDER_INSTANCE_STALE'),
    'IDENTITY_PROVIDER_INSTANCE_STALE',
    undefined,
  ],
])('logs the failure %s without private text', (error, errorCode, syscall) => {
  const log = { ...silentLogger, error: vi.fn<(message: string, data?: unknown) => void>() };
  logRelayToggleFailure(log, 'enable', 'deploy', error);
  const fields = { operation: 'enable', stage: 'deploy', errorCode, ...(syscall && { syscall }) };
  expect(log.error).toHaveBeenCalledWith('Browser Relay toggle failed', fields);
});
