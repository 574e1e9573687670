import type { PluginConnectorHost } from '#main/lib/extensions/plugins/connector-host.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { PluginConnectors, PluginConnectorTarget } from './plugin-connectors.ts';

/** Returns what the plugin service needs to show and update the connectors of plugins. */
export function createConnectorHost(
  connectors: PluginConnectors,
  activeScope: () => LocalIdentityScope | undefined,
): PluginConnectorHost {
  const split = (key: string): PluginConnectorTarget => ({
    folderName: key.slice(0, key.indexOf(':')),
    connectorId: key.slice(key.indexOf(':') + 1),
  });
  return {
    isEnabled(scope, key) {
      try {
        return scope !== undefined && connectors.isEnabled(scope, split(key));
      } catch {
        // Plugins stay usable while the connector settings cannot be read.
        return false;
      }
    },
    status: (scope, key) => scope && connectors.getStatus(scope, key),
    async synchronize() {
      const scope = activeScope();
      if (scope) await connectors.synchronize(scope);
    },
    async forget(folderName) {
      const scope = activeScope();
      if (scope) await connectors.forget(scope, folderName);
    },
  };
}
