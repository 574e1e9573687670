import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type ConnectorAccessPolicySnapshot,
  decideConnectorAccess,
} from '../access/access-policy.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'preference' | 'setPreference'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  reloadInBackground: (scope: LocalIdentityScope, reason: string) => void;
  log: CategoryLogger;
}

export type EnableConflict =
  | { hasConflict: false }
  | { hasConflict: true; conflictPluginFolder: string; conflictConnectorId: string };

/** Finds and resolves conflicts between the user's connectors and those that plugins bring under the same id. */
export class EnableConflicts {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  checkMcpEnableConflict(scope: LocalIdentityScope, connectorId: string): EnableConflict {
    const policy = this.#deps.accessPolicy();
    if (!decideConnectorAccess(policy, { source: 'plugin' }, 'enable'))
      return { hasConflict: false };
    const wanted = connectorId.toLowerCase();
    for (const item of this.#deps.store.preference(scope, 'pluginConnectorEnabledList')) {
      const separator = item.indexOf(':');
      const conflictConnectorId = item.slice(separator + 1);
      if (separator === -1 || conflictConnectorId.toLowerCase() !== wanted) continue;
      const conflictPluginFolder = item.slice(0, separator);
      return { hasConflict: true, conflictPluginFolder, conflictConnectorId };
    }
    return { hasConflict: false };
  }

  /** The resolution "mcp" switches the plugin's connector off; "plugin" leaves everything as it is. */
  resolveMcpEnableConflict(
    scope: LocalIdentityScope,
    conflict: {
      conflictPluginFolder: string;
      conflictConnectorId: string;
      resolution: 'mcp' | 'plugin';
    },
  ): { success: true } {
    const { conflictPluginFolder, conflictConnectorId, resolution } = conflict;
    if (resolution === 'plugin') return { success: true };
    const key = `${conflictPluginFolder}:${conflictConnectorId}`;
    const enabled = this.#deps.store.preference(scope, 'pluginConnectorEnabledList');
    if (enabled.includes(key)) {
      const others = enabled.filter((item) => item !== key);
      this.#deps.store.setPreference(scope, 'pluginConnectorEnabledList', others);
    }
    const fields = { plugin: conflictPluginFolder, connector: conflictConnectorId };
    this.#deps.log.info('Plugin connector disabled for MCP settings enable', fields);
    this.#deps.reloadInBackground(scope, 'resolveMcpEnableConflict');
    return { success: true };
  }
}
