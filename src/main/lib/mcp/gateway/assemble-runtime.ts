import type { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { HostToolAuthorizer } from '#main/lib/permissions/host-tool-authorizer.ts';
import type { ToolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import { HostMcpConfirmationLeaseRegistry } from './call-control.ts';
import { IdentityConnectorRuntimeService } from './identity-connector-runtime.ts';
import type { SearchedCatalog } from './paged-search.ts';
import { SessionCatalog, type SessionCatalogDeps } from './session-catalog.ts';
import { ToolCalls } from './tool-calls.ts';
import { ToolRouter } from './tool-router.ts';

export interface ToolRuntimeDeps {
  builtinTools: BuiltinToolRegistry;
  authorizer: Pick<HostToolAuthorizer, 'authorize' | 'reviewResult'>;
  confirmations: Pick<ToolConfirmationRegistry, 'resolveWithKey'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  isLazyLoadEnabled: () => boolean;
  isRegistryDedupEnabled: () => boolean;
  log: CategoryLogger;
}

/** Builds the service that answers the gateway's MCP requests. */
export function assembleIdentityConnectorRuntime(
  deps: ToolRuntimeDeps &
    Pick<SessionCatalogDeps, 'getCliToolExclusions'> &
    Pick<SearchedCatalog, 'getToolDescriptionMaxChars'> & {
      pool: McpClientPool;
      store: IdentityConnectorConfigStore;
    },
): IdentityConnectorRuntimeService {
  const catalog = new SessionCatalog(deps);
  const calls = new ToolCalls({
    ...deps,
    catalog,
    router: new ToolRouter({ ...deps, catalog }),
    confirmationLeases: new HostMcpConfirmationLeaseRegistry(deps.confirmations),
  });
  return new IdentityConnectorRuntimeService({ ...deps, catalog, calls });
}
