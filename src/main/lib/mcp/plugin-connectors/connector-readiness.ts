import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocatedPlugin } from '#main/lib/extensions/plugins/installed-plugins.ts';
import {
  getPluginService,
  type PluginService,
} from '#main/lib/extensions/plugins/plugin-service.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { renderMarketServerConfig } from '../markets/definitions/installed-parameters.ts';
import { getMcpRuntime } from '../mcp-runtime.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import {
  listDeclaredConnectors,
  pluginConnectorKey,
  pluginConnectorName,
} from './plugin-connector-records.ts';
import { hasPlaceholder } from './plugin-server-config.ts';
import type { PluginConnectorTarget } from './plugin-connectors.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';

export interface ConnectorReadiness {
  /** Whether the entry names a server. */
  configured: boolean;
  requiresParameters: boolean;
  requiresAuth: boolean;
  connected: boolean;
}

interface Deps {
  plugins: Pick<PluginService, 'scanInstalledPlugins'>;
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'catalog'>;
  pool: Pick<McpClientPool, 'getStatusClients'>;
  hasToken: (scope: LocalIdentityScope, connectorId: string) => boolean;
}

const notReady: ConnectorReadiness = {
  configured: false,
  requiresParameters: false,
  requiresAuth: false,
  connected: false,
};

/** Returns what a plugin's connector still needs from the user. */
export async function inspectConnectorReadiness(
  scope: LocalIdentityScope,
  target: PluginConnectorTarget,
  expectedMarket?: { assertCurrent(): void },
  { plugins, store, pool, hasToken }: Deps = defaultDeps(),
): Promise<ConnectorReadiness> {
  const plugin = findEnabled(await plugins.scanInstalledPlugins(), target.folderName)[0];
  expectedMarket?.assertCurrent();
  if (!plugin) return notReady;
  const key = pluginConnectorKey(target.folderName, target.connectorId);
  const declared = await listDeclaredConnectors([plugin], createCategoryLogger('Plugins'));
  expectedMarket?.assertCurrent();
  assertLocalIdentityScope(scope);
  const found = declared.find((connector) => connector.key === key);
  if (!found) return notReady;
  const name = pluginConnectorName(key);
  const record = store.byName(scope, name);
  // The definitions describe the placeholders, and the values may hold any text.
  const { _marketParameterDefinitions, _parameters, _setup, ...config } = renderMarketServerConfig(
    record?.config ?? found.config,
  );
  const client = pool
    .getStatusClients(scope, store.catalog(scope))
    .find((known) => known.name === name);
  const needsToken = config.authType === 'oauth' || config.authType === 'gateway-oauth';
  const hasAccess = record !== undefined && hasToken(scope, record.connectorId);
  return {
    configured: config.url !== undefined || config.command !== undefined,
    requiresParameters: hasPlaceholder(config),
    requiresAuth: client?.status === 'needs-auth' || (needsToken && !hasAccess),
    connected: client?.status === 'connected',
  };
}

function findEnabled(plugins: readonly LocatedPlugin[], folderName: string): LocatedPlugin[] {
  return plugins.filter((plugin) => plugin.folderName === folderName && !plugin.disabled);
}

function defaultDeps(): Deps {
  const runtime = getMcpRuntime();
  return {
    plugins: getPluginService(),
    store: runtime.identityConnectorConfigOwner,
    pool: runtime.pool,
    hasToken: (scope, connectorId) => runtime.credentials.hasToken(scope, connectorId),
  };
}
