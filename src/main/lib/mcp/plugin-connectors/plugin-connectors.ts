import { isDeepStrictEqual } from 'node:util';
import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { askInDialog } from '#main/lib/desktop/ask-in-dialog.ts';
import { t } from '#main/lib/desktop/language.ts';
import {
  getPluginService,
  type PluginService,
} from '#main/lib/extensions/plugins/plugin-service.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord, ConnectorStatus } from '#shared/mcp/connector.ts';
import { describeServer } from '#shared/mcp/describe-server.ts';
import type { ConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import { assertConnectorAccess } from '../connector-service/manual-approval.ts';
import type { ConnectorDocument } from '../connectors/connector-document.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { getMcpRuntime } from '../mcp-runtime.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import { listInstalledPluginFolders } from './installed-folders.ts';
import {
  applyDeclaredConnectors,
  type DeclaredConnector,
  findReplaced,
  forgetConnectors,
  listDeclaredConnectors,
  pluginConnectorKey,
  pluginConnectorName,
} from './plugin-connector-records.ts';
import {
  replaceBuiltins,
  type ReplacedBuiltins,
  replacedBuiltinsSetting,
  restoreBuiltins,
} from './replaced-builtins.ts';

type Scope = LocalIdentityScope;

export interface PluginConnectorTarget {
  folderName: string;
  connectorId: string;
}

interface Deps {
  plugins: Pick<PluginService, 'scanInstalledPlugins'>;
  store: IdentityConnectorConfigStore;
  pool: Pick<McpClientPool, 'getStatusClients' | 'disconnect' | 'syncIdentity'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  /** Returns the folders of all installed plugins. Throws if a directory cannot be read. */
  listFolders: (scope: Scope) => Promise<ReadonlySet<string>>;
  replacedBuiltins: { read: () => ReplacedBuiltins; write: (map: ReplacedBuiltins) => void };
  /** Asks whether the agent may use the plugin's connector in place of the one that it uses now. */
  confirmReplacement: (connector: DeclaredConnector, replaced: ConnectorRecord) => Promise<boolean>;
  log: CategoryLogger;
}

/**
 * Keeps the connectors of plugins in the connector store, so that they run, and their calls are authorised, like any
 * other. A connector starts only after the user has switched it on.
 */
export class PluginConnectors {
  readonly #deps: Deps;
  readonly #changes = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  isEnabled(scope: Scope, { folderName, connectorId }: PluginConnectorTarget): boolean {
    const key = pluginConnectorKey(folderName, connectorId);
    return this.#deps.store.preference(scope, 'pluginConnectorEnabledList').includes(key);
  }

  /** Applies the installed plugins and the user's choices to the connector store. */
  synchronize(scope: Scope): Promise<void> {
    return this.#changes.run(scope.identityKey, () => this.#synchronize(scope));
  }

  /** Switches a plugin's connector on or off. It stays off if the user keeps the one that it would replace. */
  async setConnectorEnabled(
    scope: Scope,
    { enabled, ...target }: PluginConnectorTarget & { enabled: boolean },
  ): Promise<void> {
    const { store, accessPolicy, confirmReplacement } = this.#deps;
    const key = pluginConnectorKey(target.folderName, target.connectorId);
    if (enabled) {
      const declared = await this.requireDeclared(scope, key);
      const { config } = declared;
      const connector = { source: 'plugin', name: pluginConnectorName(key), config };
      assertConnectorAccess(accessPolicy(), connector, 'enable');
      const replaced = findReplaced(store.snapshot(scope), target.connectorId);
      if (replaced && !(await confirmReplacement(declared, replaced))) return;
    }
    await store.mutate(scope, async ({ preferences }) => {
      const others = preferences.pluginConnectorEnabledList.filter((known) => known !== key);
      preferences.pluginConnectorEnabledList = enabled ? [...others, key] : others;
    });
    if (!enabled) {
      await this.restoreManagedMcpServers(scope, target.folderName, target.connectorId);
    }
    await this.synchronize(scope);
  }

  /** Stores the values that a connector needs before it can start. */
  async setConnectorParameters(
    scope: Scope,
    { values, ...target }: PluginConnectorTarget & { values: Record<string, string> },
  ): Promise<void> {
    const name = pluginConnectorName(pluginConnectorKey(target.folderName, target.connectorId));
    await this.#deps.store.mutate(scope, async ({ connectors }) => {
      const record = connectors.find((known) => known.name === name);
      if (!record) throw new CodedError('IDENTITY_CONNECTOR_EXPLICIT_CONFIG_REQUIRED');
      record.config._parameters = { ...record.config._parameters, ...values };
    });
  }

  /**
   * Gives back the user's and the built-in connectors that a plugin's connector has replaced. Without a connector
   * id this applies to all connectors of the plugin.
   */
  async restoreManagedMcpServers(
    scope: Scope,
    folderName: string,
    connectorId?: string,
  ): Promise<void> {
    const { log } = this.#deps;
    const isReleased = (key: string): boolean =>
      connectorId === undefined
        ? key.startsWith(`${folderName}:`)
        : key === pluginConnectorKey(folderName, connectorId);
    const plugin = { folderName, connectorId: connectorId ?? '(all)' };
    const restore = () =>
      this.#change(scope, (document, replaced) => {
        const names = document.connectors.flatMap(({ name, config }) => {
          if (config._managedByPlugin === undefined || !isReleased(config._managedByPlugin))
            return [];
          delete config._managedByPlugin;
          return [name];
        });
        return { names, replaced: restoreBuiltins(document, replaced, isReleased) };
      });
    const given = await this.#changes.run(scope.identityKey, restore);
    for (const name of given.names) {
      log.info('Restored user MCP from plugin management', { name, ...plugin });
    }
    for (const builtinId of given.restoredBuiltins) {
      log.info('Restored builtin MCP from plugin management', { builtinId, ...plugin });
    }
  }

  /** Removes what is stored of the connectors of an uninstalled plugin. */
  async forget(scope: Scope, folderName: string): Promise<void> {
    await this.#deps.store.mutate(scope, async (document) => {
      forgetConnectors(document, (key) => key.startsWith(`${folderName}:`));
    });
  }

  /** Forgets the connectors of plugins whose folders no longer exist. */
  async cleanupOrphanedConnectors(scope: Scope): Promise<void> {
    const { store, listFolders, log } = this.#deps;
    const folders = await listFolders(scope);
    const isGone = (key: string): boolean =>
      !key.includes(':') || !folders.has(key.slice(0, key.indexOf(':')));
    const before = store.snapshot(scope);
    const removed = forgetConnectors(before, isGone);
    if (isDeepStrictEqual(before, store.snapshot(scope))) return;
    await store.mutate(scope, async (document) => void forgetConnectors(document, isGone));
    const remaining = before.preferences.pluginConnectorEnabledList.length;
    log.info('Cleaned up orphaned connector entries', { removed, remaining });
  }

  /** Reconnects one of a plugin's connectors. */
  async retryConnector(scope: Scope, target: PluginConnectorTarget): Promise<{ success: true }> {
    const { store, pool, accessPolicy, log } = this.#deps;
    const { folderName, connectorId } = target;
    if (/\.\.|[/\\]/.test(folderName)) throw new Error('Invalid plugin folder name');
    const key = pluginConnectorKey(folderName, connectorId);
    await this.requireDeclared(scope, key);
    const poolName = pluginConnectorName(key);
    const record = store.byName(scope, poolName);
    if (record?.source !== 'plugin' || !record.enabled) {
      throw new CodedError('IDENTITY_CONNECTOR_EXPLICIT_CONFIG_REQUIRED');
    }
    assertConnectorAccess(accessPolicy(), record, 'retry');
    log.info('Retrying connector', { folderName, connectorId, poolName });
    await pool.disconnect(scope, poolName).catch((error: unknown) => {
      log.warn('Failed to disconnect before retry', { poolName, error });
    });
    await pool.syncIdentity(scope);
    return { success: true };
  }

  getStatus(scope: Scope, key: string): ConnectorStatus | undefined {
    const { store, pool } = this.#deps;
    const name = pluginConnectorName(key);
    const client = pool
      .getStatusClients(scope, store.catalog(scope))
      .find((known) => known.name === name);
    if (!client) return undefined;
    const isWaiting = client.status === 'discovering' || client.status === 'authenticating';
    return isWaiting ? 'needs-auth' : client.status;
  }

  /** Throws unless an enabled plugin declares the connector. */
  async requireDeclared(scope: Scope, key: string): Promise<DeclaredConnector> {
    const { plugins, log } = this.#deps;
    const installed = await plugins.scanInstalledPlugins();
    assertLocalIdentityScope(scope);
    const declared = await listDeclaredConnectors(installed, log);
    const found = declared.find((connector) => connector.key === key);
    if (!found) throw new CodedError('IDENTITY_CONNECTOR_EXPLICIT_CONFIG_REQUIRED');
    return found;
  }

  async #synchronize(scope: Scope): Promise<void> {
    const { plugins, log } = this.#deps;
    const installed = await runWithChatIdentityScope(scope, () => plugins.scanInstalledPlugins());
    const declared = await listDeclaredConnectors(installed, log);
    assertLocalIdentityScope(scope);
    await this.#change(scope, (document, replaced) => {
      applyDeclaredConnectors(document, declared);
      const enabledKeys = document.preferences.pluginConnectorEnabledList;
      const active = declared.filter(({ key }) => enabledKeys.includes(key));
      const activeKeys = new Set(active.map(({ key }) => key));
      const isReleased = (key: string): boolean => !activeKeys.has(key);
      const kept = restoreBuiltins(document, replaced, isReleased);
      return { names: [], replaced: replaceBuiltins(document, kept, active) };
    });
  }

  /** Commits what `change` makes of the document. Without a difference nothing is stored and nobody is told. */
  #change(
    scope: Scope,
    change: (
      document: ConnectorDocument,
      replaced: ReplacedBuiltins,
    ) => { names: string[]; replaced: ReplacedBuiltins },
  ): Promise<{ names: string[]; restoredBuiltins: string[] }> {
    const { store, replacedBuiltins } = this.#deps;
    return runWithChatIdentityScope(scope, async () => {
      const known = replacedBuiltins.read();
      const before = store.snapshot(scope);
      const after = structuredClone(before);
      const { names, replaced } = change(after, known);
      const isMapChanged = !isDeepStrictEqual(known, replaced);
      // After a crash between the writes, a switched-off connector must still be in the map.
      if (isMapChanged) replacedBuiltins.write({ ...known, ...replaced });
      if (!isDeepStrictEqual(before, after)) {
        await store.mutate(scope, async (document) => void change(document, known));
      }
      if (isMapChanged) replacedBuiltins.write(replaced);
      const restored = Object.entries(known).filter(([key]) => !Object.hasOwn(replaced, key));
      return { names, restoredBuiltins: restored.map(([, builtinId]) => builtinId) };
    });
  }
}

let connectors: PluginConnectors | undefined;

export function getPluginConnectors(): PluginConnectors {
  const runtime = getMcpRuntime();
  connectors ??= new PluginConnectors({
    plugins: getPluginService(),
    store: runtime.identityConnectorConfigOwner,
    pool: runtime.pool,
    accessPolicy: runtime.executionPolicy.getSnapshot,
    listFolders: listInstalledPluginFolders,
    replacedBuiltins: {
      read: () => getSetting(replacedBuiltinsSetting, { throwOnError: true }),
      write: (map) => setSetting(replacedBuiltinsSetting, { ...map }),
    },
    confirmReplacement: ({ key, config }, { displayName: serverName }) =>
      askInDialog({
        title: t('plugins.connectorConflict.title'),
        text: t('plugins.mcpEnableConflict.description', {
          pluginFolder: key.slice(0, key.indexOf(':')),
          serverName,
        }),
        request: describeServer(config, t),
        action: t('plugins.mcpEnableConflict.usePlugin'),
      }),
    log: createCategoryLogger('PluginConnectors'),
  });
  return connectors;
}
