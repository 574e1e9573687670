import { expect, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { createConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import { openStore } from '../test/store.ts';
import { assertIdentityConnectorExecution } from './connector-execution.ts';
import type { ExternalClient } from './external-connection.ts';
import type { PoolClient } from './pool-client.ts';
import { type ProviderClient, registerProviderClient } from './provider-clients.ts';
import { chooseRecovery, isRecoverableOAuthTokenError } from '../upstream/recoverable-errors.ts';
import { waitForReadResourceReconnectEntry } from './resource-reconnect.ts';

const url = 'https://tools.example/';
const dynamic = { url, authType: 'dynamic-token' } as const;
const failure = (message: string, fields: object = {}) => Object.assign(new Error(message), fields);
const socket = failure('request failed', {
  cause: { cause: { errors: [{ code: 'ECONNRESET' }] } },
});

test.each<[StoredServerConfig, Error, string]>([
  [{ url }, failure('Session not found', { code: 404 }), 'repeat'],
  [{ url }, failure('Page not found', { code: 404 }), 'keep'],
  [{ url }, failure('Received request before initialization was complete'), 'repeat'],
  [{ url }, failure('Invalid request parameters', { code: -32_602 }), 'repeat'],
  [{ url }, failure('Unknown city', { code: -32_602 }), 'keep'],
  [{ url }, failure('Bad Request: Server not initialized', { code: -32_000 }), 'repeat'],
  [{ url }, failure('Database not initialized', { code: -32_603 }), 'keep'],
  [{ command: 'a' }, failure('Server not initialized'), 'keep'],
  [{ url }, socket, 'reconnect'],
  [{ url }, failure('fetch failed'), 'reconnect'],
  [{ url, type: 'sse' }, failure('SSE error: 500'), 'reconnect'],
  [{ url }, failure('SSE error: 500'), 'keep'],
  [dynamic, failure('fetch failed'), 'reconnect-silently'],
  [dynamic, failure('Unauthorized'), 'reconnect-silently'],
])('after a call to %j, the failure %s means "%s"', (originalConfig, error, recovery) => {
  expect(chooseRecovery({ originalConfig }, error)).toBe(recovery);
});

test.each<[StoredServerConfig, string, boolean]>([
  [{ url }, 'Access token expired', true],
  [{ url }, 'No such city', false],
  [dynamic, 'Access token expired', false],
  [{ url, _customApiKey: true }, 'Access token expired', false],
])('a token of %j that is refused with "%s" is renewed: %s', (originalConfig, text, expected) => {
  const token = { refreshToken: 'a', clientId: 'b' };
  const isRecoverable = (known?: typeof token) =>
    isRecoverableOAuthTokenError({ originalConfig }, failure(text), known);
  expect(isRecoverable(token)).toBe(expected);
  expect(isRecoverable()).toBe(false);
});

test('a resource is read again only on a new connection', async () => {
  const client = (status: PoolClient['status']) => ({ name: 'one', status }) as PoolClient;
  const used = client('failed');
  let held: PoolClient | undefined = used;
  const reasons: string[] = [];
  const retry = (error: Error) =>
    waitForReadResourceReconnectEntry(used, error, {
      get: () => held,
      whenConnected: async () => void (held = client('connected')),
      reconnectOnce: async (reason) => void reasons.push(reason),
      log,
    });
  await expect(retry(failure('No such resource'))).rejects.toThrow('No such resource');
  await expect(retry(failure('Connection closed'))).rejects.toThrow('NOT_CONNECTED');
  expect(reasons).toEqual(['readResource-connection-closed']);
  held = client('pending');
  expect(await retry(failure('Connection closed'))).toMatchObject({ status: 'connected' });
  held = undefined;
  await expect(retry(failure('Connection closed'))).rejects.toThrow('Connection closed');
});

test('a connector runs only while it is allowed and unchanged', () => {
  openTestDatabase();
  const { store } = openStore();
  const ann = testIdentityScope('ann');
  let blockedSources: string[] = [];
  const accessPolicy = () =>
    createConnectorAccessPolicySnapshot({ mode: 'unrestricted', blockedSources });
  runWithTestIdentity(() => {
    const { connectorId } = store.createCustom(ann, 'one', { url });
    const check = (revision?: number) =>
      assertIdentityConnectorExecution(ann, connectorId, revision, { store, accessPolicy });
    expect(check(1)).toMatchObject({ name: 'one' });
    expect(() => check(2)).toThrow('REVISION_STALE');
    blockedSources = ['custom'];
    expect(() => check()).toThrow('ACCESS_DENIED');
    store.mutateSync(ann, ({ connectors }) => void (connectors[0]!.enabled = false));
    expect(() => check()).toThrow('REVISION_STALE');
  }, 'ann');
});

test('a provider is registered for the record that it was started for, and runs as its identity', async () => {
  openTestDatabase();
  const { store } = openStore();
  const scope = testIdentityScope('ann');
  const registered: ExternalClient[] = [];
  const provider: ProviderClient = {
    name: 'calendar',
    status: 'pending',
    client: { callTool: async () => ({ content: [] }) },
    tools: [],
  };
  const register = (configRevision: number) =>
    registerProviderClient(
      provider,
      { scope, connectorId: 'provider:calendar', configRevision },
      {
        requireScope: () => scope,
        store,
        pool: {
          registerIdentityExternalClient: async (_scope, _id, client) => {
            registered.push(client);
            return 'registered';
          },
        },
      },
    );
  await runWithTestIdentity(async () => {
    await expect(register(1)).rejects.toThrow('IDENTITY_PROVIDER_NOT_INSTALLED');
    store.mutateSync(scope, ({ connectors }) => {
      const names = { name: 'calendar', displayName: 'Calendar', source: 'builtin_connector' };
      const ids = { connectorId: 'provider:calendar', sourceRef: 'provider:calendar' };
      const rest = { schemaVersion: 1, enabled: true, configRevision: 1, config: {} } as const;
      connectors.push({ ...names, ...ids, ...rest });
    });
    await register(9);
    expect(registered).toEqual([]);
    provider.status = 'connected';
    await expect(register(9)).rejects.toThrow('IDENTITY_PROVIDER_REVISION_STALE');
    await register(1);
    expect(registered).toHaveLength(1);
    expect(registered[0]).not.toHaveProperty('getAllowedTools');
  }, 'ann');
});
