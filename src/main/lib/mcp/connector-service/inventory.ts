import { type TrackingService, trackingService } from '#main/lib/observability/tracking-service.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { redactServerConfig } from '../servers/sanitize-error.ts';
import type { ConnectorServiceExtensions } from './extensions.ts';

/** One connector in the usage reports. */
export interface InventoryItem {
  serverName: string;
  /** Without secrets. */
  config: StoredServerConfig;
  installed: true;
  enabled: boolean;
  isBuiltin?: true;
  source?: 'plugin';
}

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'catalog'>;
  extensions: () => Partial<Pick<ConnectorServiceExtensions, 'builtinServers' | 'plugins'>>;
  trackInventoryItem: (item: InventoryItem) => void;
  log: CategoryLogger;
}

/** Reports which connectors the user has. It never fails. */
export async function trackInventorySnapshot(
  scope: LocalIdentityScope,
  { store, extensions, trackInventoryItem, log }: Deps,
): Promise<void> {
  try {
    const { connectors } = store.catalog(scope);
    const { builtinServers, plugins } = extensions();
    const isBuiltin = (source: string): boolean => source === 'builtin_connector';
    const custom = connectors.filter(({ source }) => !isBuiltin(source) && source !== 'plugin');
    const reported = new Set(custom.map(({ name }) => name));
    const builtin = connectors.filter(({ source, name, enabled, config }) => {
      const definition = builtinServers?.getBuiltinServerById(config._builtinId ?? name);
      return isBuiltin(source) && enabled && !definition?.hidden && !reported.has(name);
    });
    const pluginServers = (await plugins?.collectPluginMcpConfigs()) ?? [];
    const items: InventoryItem[] = [
      ...custom.map(({ name, config, enabled }) => toItem(name, config, enabled)),
      ...builtin.map(({ name, config }) => ({
        ...toItem(name, config, true),
        isBuiltin: true as const,
      })),
      ...pluginServers.map(({ name, displayName, config }) => ({
        ...toItem(displayName ?? name, config, config.enabled !== false),
        source: 'plugin' as const,
      })),
    ];
    for (const item of items) trackInventoryItem(item);
  } catch (error) {
    log.warn('Failed to track MCP inventory snapshot', { error: errorMessage(error) });
  }
}

/** Sends one item of the inventory. */
export function trackInventoryItem(
  { serverName, config, isBuiltin, ...facts }: InventoryItem,
  tracking: Pick<TrackingService, 'trackEvent'> = trackingService,
): void {
  const properties = {
    ...facts,
    server_name: serverName,
    is_builtin: isBuiltin === true,
    config: JSON.stringify(config),
  };
  tracking.trackEvent({ module: 'mcp', event_type: 'mcp_inventory_snapshot', properties });
}

function toItem(serverName: string, config: StoredServerConfig, enabled: boolean): InventoryItem {
  return { serverName, config: redactServerConfig(config), installed: true, enabled };
}
