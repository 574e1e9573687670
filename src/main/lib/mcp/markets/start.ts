import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { PathManager, pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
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
  let followed: LocalIdentityScope | undefined;
  const follow = (): void => {
    const { scope } = accounts.getLocalIdentityStatus();
    if (scope?.activationId === followed?.activationId) return;
    followed = scope;
    connectorMarketService.reset();
    refresh.invalidateConnectorCategoryCatalog();
    if (!scope || !store.catalog(scope).connectors.some(({ config }) => isEnabledMarketCli(config)))
      return;
    // Such a tool needs the market's current definition before it can run.
    runWithChatIdentityScope(scope, () => refresh.refreshConnectorMarketCatalog()).catch(
      (error: unknown) => {
        log.warn('HTTP CLI startup calibration failed', { error: errorMessage(error) });
      },
    );
  };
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
    accounts.onLocalIdentityStatusChanged(follow),
    // An installed connector fails once its market runs it in another way.
    catalog.onRefreshed(() => service.snapshots.notifySubscribers()),
    catalog.stopMcpMarketCatalogRefresh,
  ];
  follow();
  if (!IS_LOCAL_IDENTITY_PHASE1A) void repairSharedConfig();
  void catalog.startMcpMarketCatalogRefresh();
  return () => disposals.forEach((dispose) => dispose());
}

/** Without identities, all users share one configuration file, which an earlier version may have written. */
async function repairSharedConfig(): Promise<void> {
  const { custom } = PathManager.sharedMcpConfigPaths({
    sdkRoot: pathManager.getDevizovevDir(),
    userData: pathManager.getDeviceUserDataDir(),
  });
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
