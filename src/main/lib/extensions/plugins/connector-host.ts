import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorStatus } from '#shared/mcp/connector.ts';

type Scope = LocalIdentityScope | undefined;

/** Runs the connectors of plugins. The connector area attaches its implementation at start-up. */
export interface PluginConnectorHost {
  /** Returns whether the user has switched the connector on. `key` is the plugin's folder, a colon and its id. */
  isEnabled(scope: Scope, key: string): boolean;
  /** Returns undefined for a connector that does not run. */
  status(scope: Scope, key: string): ConnectorStatus | undefined;
  /** Starts and stops connectors after plugins were installed, switched, updated or removed. */
  synchronize(): Promise<void>;
  /** Removes the connectors of an uninstalled plugin, with the user's settings. */
  forget(folderName: string): Promise<void>;
}

export const noConnectorHost: PluginConnectorHost = {
  isEnabled: () => false,
  status: () => undefined,
  synchronize: async () => {},
  forget: async () => {},
};
