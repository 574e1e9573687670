import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity, onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { getCliExecutionMode } from '../connector-service/cli/execution-mode.ts';
import { getMcpRuntime } from '../mcp-runtime.ts';
import { repairHttpCliConfig } from './managed-cli/http-cli-config-repair.ts';
import { getConnectorMarkets } from './markets.ts';

const log = createCategoryLogger('McpMarkets');

/** Offers the markets to the connector service and keeps their catalogue up to date, until disposed. */
export function initMcpMarketCatalog(): Dispose {
  const { catalog, connectorMarketService, installs, managedCli, refresh } = getConnectorMarkets();
  const { service, identityConnectorConfigOwner: store } = getMcpRuntime();
  const accounts = getAuthManagerV2();
  const disposals = [
    service.extensions.register({
      managedCli,
      market: {
        installMarketServer: (...request) => installs.installMarketServer(...request),
        uninstallMarketServer: (name) => installs.uninstallMarketServer(name),
        getLoadedServer: (...request) => connectorMarketService.getLoadedServer(...request),
        getLoadedServers: (...request) => connectorMarketService.getLoadedServers(...request),
        getMarketMcpServerByIdSync: (id) => catalog.getMarketMcpServerByIdSync(id),
        getToolDescriptionMaxChars: (name) => catalog.getToolDescriptionMaxChars(name),
        hasPublishedExecutionModeMismatch: (...request) =>
          installs.hasPublishedExecutionModeMismatch(...request),
      },
    }),
    onIdentityChanged(accounts, () => {
      connectorMarketService.reset();
      refresh.invalidateConnectorCategoryCatalog();
    }),
    followIdentity({
      accounts,
      async activate(scope) {
        const { connectors } = store.catalog(scope);
        // Such a tool needs the market's current definition before it can run.
        if (connectors.some(({ config }) => isEnabledMarketCli(config)))
          await refresh.refreshConnectorMarketCatalog();
      },
      log,
    }),
    // An installed connector fails once its market runs it in another way.
    catalog.onRefreshed(() => service.snapshots.notifySubscribers()),
    catalog.stopMcpMarketCatalogRefresh,
  ];
  const sharedFile = pathManager.getSharedCustomMcpFile();
  if (sharedFile) void repairSharedConfig(sharedFile);
  void catalog.startMcpMarketCatalogRefresh();
  return () => disposeAll(disposals);
}

/** An earlier version may have written the file that all accounts share. */
async function repairSharedConfig(custom: string): Promise<void> {
  try {
    if (await repairHttpCliConfig(custom, log)) getMcpRuntime().reloadMcpAdaptor();
  } catch (error) {
    log.warn('Failed to repair the HTTP CLI configuration', { error: errorMessage(error) });
  }
}

/** Returns whether the connector is switched on and runs as a command-line tool of a market. */
function isEnabledMarketCli(entry: StoredServerConfig): boolean {
  const { _builtinId: builtinId, enabled } = entry;
  const isInstalled = builtinId !== undefined && enabled !== false;
  return isInstalled && getCliExecutionMode(entry) === 'managed_http_proxy';
}
