import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { createConnectorAccessPolicySnapshot } from '#main/lib/mcp/access/access-policy.ts';
import { ConnectorLifecycle } from '#main/lib/mcp/lifecycle/connector-lifecycle.ts';
import { McpClientPool } from '#main/lib/mcp/servers/client-pool.ts';
import { testSecrets } from '#main/lib/mcp/test/runtime.ts';
import { openStore } from '#main/lib/mcp/test/store.ts';
import { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { AppleConnectors } from './apple-connectors.ts';
import { APPLE_CONNECTORS_META, getAppleChildLifecycleId } from './connector-meta.ts';
import { PermissionDeniedError } from './jxa/errors.ts';
import { InProcessPoolEntry } from './pool-entry.ts';

function createConnectors({ platform = 'darwin' } = {}) {
  openTestDatabase();
  const { store } = openStore(testSecrets());
  const pool = new McpClientPool({
    store,
    accessPolicy: () => createConnectorAccessPolicySnapshot({ mode: 'allow_all' }),
    fetch: globalThis.fetch as never,
    watchdog: new OrphanWatchdog(),
    workingDirectory: tmpdir,
    log,
  });
  const lifecycle = new ConnectorLifecycle(() => 'ann');
  const refused = new Set(['Mail']);
  const apple = new AppleConnectors({
    platform,
    executeJxa: async (_script, { appName = '' } = {}) => {
      if (refused.has(appName)) throw new PermissionDeniedError(appName);
      return '[]';
    },
    entry: new InProcessPoolEntry({ store, pool, log }),
    settings: {
      isEnabled: (scope, id) =>
        store.preference(scope, APPLE_CONNECTORS_META[id].settingKey) === true,
      setEnabled: (scope, id, isEnabled) =>
        store.setPreference(scope, APPLE_CONNECTORS_META[id].settingKey, isEnabled),
    },
    lifecycle,
    assertAllowed() {},
    productName: 'NuvikWork',
    log,
  });
  const getClient = (name: string) => pool.get(testIdentityScope('ann'), name);
  const getState = async (id: string) =>
    (await apple.getAppleConnectorsStatus()).connectors.find((connector) => connector.id === id);
  return { apple, lifecycle, refused, getClient, getState };
}

test('offers an application to agents from the switch until the sign-out, and after the next sign-in', () =>
  runWithTestIdentity(async () => {
    const { apple, getClient, getState } = createConnectors();
    await Promise.all([apple.enableAppleConnector('notes'), apple.enableAppleConnector('notes')]);
    const call = async () => {
      const client = getClient('builtin_apple_notes')!;
      return client.callTool('list_folders', {}, new AbortController().signal);
    };
    expect(await call()).toMatchObject({ content: [{ text: '[]' }] });

    await apple.teardownAllAppleConnectors();
    expect(getClient('builtin_apple_notes')).toBeUndefined();
    expect(await getState('notes')).toMatchObject({ enabled: true, registered: false });
    await apple.initAppleConnectorsOnStartup();
    expect(await call()).toMatchObject({ content: [{ text: '[]' }] });

    await apple.disableAppleConnector('notes');
    await apple.initAppleConnectorsOnStartup();
    expect(await getState('notes')).toMatchObject({ enabled: false, registered: false });
  }, 'ann'));

test('keeps an application off until macOS allows controlling it', () =>
  runWithTestIdentity(async () => {
    const { apple, lifecycle, refused, getState } = createConnectors();
    await expect(apple.enableAppleConnector('mail')).rejects.toBeInstanceOf(PermissionDeniedError);
    const message = 'Permission denied: NuvikWork is not authorized to control Mail';
    const failure = { message, isDenied: true };
    expect(await getState('mail')).toMatchObject({ enabled: false, registered: false, failure });
    const record = () => lifecycle.getConnectorLifecycleRecord(getAppleChildLifecycleId('mail'));
    expect(record()).toEqual({ installed: true, ready: false });
    refused.clear();
    await apple.enableAppleConnector('mail');
    expect([record(), (await getState('mail'))?.failure]).toEqual([
      { installed: true, ready: true },
      undefined,
    ]);
  }, 'ann'));

test('says on other systems that the connectors need macOS', () =>
  runWithTestIdentity(async () => {
    const { apple, lifecycle } = createConnectors({ platform: 'linux' });
    await expect(apple.enableAppleConnector('notes')).rejects.toThrow(
      'Apple Connectors are only available on macOS',
    );
    expect(lifecycle.getConnectorLifecycleRecord('apple').installed).toBe(false);
  }, 'ann'));
