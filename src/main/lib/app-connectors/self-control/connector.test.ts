import { expect, it } from 'vitest';
import {
  addCapabilityFamilies,
  registerCapabilityFamily,
} from '#main/lib/capabilities/capability-families.ts';
import type { CapabilityDescriptor } from '#main/lib/capabilities/capability.ts';
import { createConnectorAccessPolicySnapshot } from '#main/lib/mcp/access/access-policy.ts';
import { McpClientPool } from '#main/lib/mcp/servers/client-pool.ts';
import { openStore } from '#main/lib/mcp/test/store.ts';
import { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { SelfControlConnector } from './connector.ts';
import { readResultView } from './result-view/result-view.ts';
import { createSelfControl } from './test/self-control-window.ts';

function createConnector() {
  openTestDatabase();
  const { store } = openStore();
  const pool = new McpClientPool({
    store,
    accessPolicy: () => createConnectorAccessPolicySnapshot({ mode: 'allow_all' }),
    fetch: globalThis.fetch as never,
    watchdog: new OrphanWatchdog(),
    workingDirectory: () => '/',
    log,
  });
  let isEnabled = true;
  let servers = 0;
  const connector = new SelfControlConnector({
    store,
    pool,
    isEnabled: () => isEnabled,
    saveEnabled: (next) => (isEnabled = next),
    async createServer() {
      servers += 1;
      return { server: createSelfControl().server, close: () => {} };
    },
    readResultView,
    getChatId: () => 'task',
    log,
  });
  return { connector, pool, store, countServers: () => servers };
}

it('offers its tools to each identity, and loads the rest with the first call', async () => {
  const { connector, pool, countServers } = createConnector();
  const { signal } = new AbortController();
  for (const user of ['ann', 'bob']) {
    await runWithTestIdentity(async () => {
      await connector.start();
      const client = pool.get(testIdentityScope(user), 'nk')!;
      expect(client.tools.map(({ name }) => name)).toEqual(['query', 'action']);
      expect(client.lazyLoadable).toBe(false);
      expect(countServers()).toBe(user === 'ann' ? 0 : 1);
      const calls = [1, 2].map(() => client.callTool('query', {}, signal));
      for (const { isError } of await Promise.all(calls)) expect(isError).toBeUndefined();
    }, user);
  }
  expect(countServers()).toBe(2);
});

it('takes its tools away when the user switches it off, and brings them back', async () => {
  const { connector, pool } = createConnector();
  await runWithTestIdentity(async () => {
    const findStatus = () => pool.get(testIdentityScope('ann'), 'nk')?.status;
    await connector.start();
    expect(findStatus()).toBe('connected');
    await connector.setEnabled(false);
    expect(findStatus()).not.toBe('connected');
    await connector.start();
    expect(findStatus()).not.toBe('connected');
    await connector.setEnabled(true);
    expect(findStatus()).toBe('connected');
  }, 'ann');
});

it('leaves a connector of the user alone that has the same name', async () => {
  const { connector, store } = createConnector();
  await runWithTestIdentity(async () => {
    store.createCustom(testIdentityScope('ann'), 'nk', { command: 'node' } as never);
    await expect(connector.start()).rejects.toThrow('IDENTITY_PROVIDER_NOT_INSTALLED');
    expect(store.byName(testIdentityScope('ann'), 'nk')?.source).not.toBe('builtin_connector');
  }, 'ann');
});

it('offers what features register, before and after it has started, even if one of them fails', async () => {
  const offered: string[] = [];
  const register = (pattern: string) =>
    registerCapabilityFamily(async () => ({
      register: (context) => context.register({ pattern } as CapabilityDescriptor),
    }));
  const disposals = [
    registerCapabilityFamily(() => Promise.reject(new Error('Damaged'))),
    register('early'),
  ];
  register('withdrawn')();
  const stop = await addCapabilityFamilies(
    { register: ({ pattern }) => void offered.push(pattern) },
    log,
  );
  expect(offered).toEqual(['early']);
  disposals.push(register('late'));
  await expect.poll(() => offered).toEqual(['early', 'late']);
  stop();
  disposals.push(register('too late'));
  await new Promise(setImmediate);
  expect(offered).toEqual(['early', 'late']);
  for (const dispose of disposals) dispose();
});
