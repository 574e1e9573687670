import { expect, test } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { silentLogger as log } from '#shared/logger.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { startTestRuntime } from '../test/runtime.ts';
import { parseEnterpriseMcp } from './enterprise-config.ts';
import { EnterpriseConnectorState } from './enterprise-connector-state.ts';
import { EnterpriseConnectorSync, STUCK_PENDING_THRESHOLD_MS } from './enterprise-sync.ts';

const server = (url: string) => ({ url: `https://${url}.example/mcp`, enabled: false });
const configOf = (servers: Record<string, object>) => ({
  enterprise: { mcp: JSON.stringify({ mcpServers: servers }) },
});

async function openSync(clients: Partial<PoolClient>[] = []) {
  const { runtime, scope } = await startTestRuntime();
  const store = runtime.identityConnectorConfigOwner;
  store.initialize(scope!);
  const reconnected: string[] = [];
  const sync = new EnterpriseConnectorSync({
    state: new EnterpriseConnectorState({ store, log }),
    pool: {
      getAll: () => clients as PoolClient[],
      reconnectOnce: async (_scope, name) => void reconnected.push(name),
    },
    requireScope: () => scope!,
    now: () => STUCK_PENDING_THRESHOLD_MS * 2,
    log,
  });
  const refresh = (load: () => Promise<object | null>) =>
    sync.refreshIdentityEnterpriseMcp(scope!, load);
  return { store, scope: scope!, sync, refresh, reconnected };
}

test('the organisation’s connectors follow its configuration, and an outage removes none', async () => {
  const { store, scope, refresh } = await openSync();
  const names = () => store.list(scope).map(({ name }) => name);
  runWithChatIdentityScope(scope, () => store.createCustom(scope, 'own', server('own')));
  await refresh(async () =>
    configOf({ crm: server('crm'), Own: server('theirs'), erp: server('erp') }),
  );
  expect(names()).toEqual(['own', 'crm', 'erp']);
  expect(store.byName(scope, 'own')?.config.url).toContain('own');

  store.mutateSync(scope, ({ connectors }) => {
    connectors.find(({ name }) => name === 'crm')!.config._parameters = { key: 'value' };
  });
  await refresh(async () => {
    throw new Error('offline');
  });
  await refresh(async () => ({ enterprise: {} }));
  await refresh(async () => ({ enterprise: { mcp: '' } }));
  await expect(refresh(async () => configOf({ crm: { url: 1 } }))).rejects.toThrow('Invalid');
  expect(names()).toEqual(['own', 'crm', 'erp']);

  let finishFirst = (_config: object): void => {};
  const first = refresh(() => new Promise((resolve) => (finishFirst = resolve)));
  await refresh(async () => configOf({ crm: { url: 'https://crm.example/v2' } }));
  finishFirst(configOf({}));
  await first;
  expect(names()).toEqual(['own', 'crm']);
  expect(store.byName(scope, 'crm')?.config).toMatchObject({
    url: 'https://crm.example/v2',
    _parameters: { key: 'value' },
  });
});

test('reconnects only the organisation’s connectors that wait for a token in vain', async () => {
  const client = (name: string, changes: Partial<PoolClient>, source = 'enterprise') => ({
    name,
    originalConfig: { _source: source, authType: 'dynamic-token' } as PoolClient['originalConfig'],
    ...changes,
  });
  const recently = STUCK_PENDING_THRESHOLD_MS * 2 - 1;
  const { sync, reconnected } = await openSync([
    client('failed', { status: 'failed' }),
    client('stuck', { status: 'pending', lastUpdated: 0 }),
    client('starting', { status: 'pending', lastUpdated: recently }),
    client('connected', { status: 'connected' }),
    client('market', { status: 'failed' }, 'market'),
  ]);
  await sync.recheckDynamicTokenHealth();
  expect(reconnected).toEqual(['failed', 'stuck']);
});

test('an organisation cannot set the application’s own fields', () => {
  const text = JSON.stringify({
    crm: {
      ...server('crm'),
      _displayName: 'CRM',
      _managedByPlugin: 'x',
      _enterpriseSource: 'market',
    },
    bad: {},
  });
  expect(parseEnterpriseMcp(text)).toEqual({
    crm: { ...server('crm'), _displayName: 'CRM', _source: 'enterprise' },
  });
});
