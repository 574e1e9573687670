import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { IdentityStatusSource } from '#main/auth/identity/follow-identity.ts';
import { isMcpToolRegistryDedupEnabled } from '#main/lib/config/gates/catalogue.ts';
import { MCP_ADAPTOR_PORT } from '#main/lib/config/release.ts';
import {
  getDevizovevPath,
  type PathManager,
  pathManager,
} from '#main/lib/data/paths/path-manager.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import { getClientApprovals } from '#main/lib/permissions/hooks/hooks.ts';
import { toolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { createHostToolAuthorizer } from '#main/lib/permissions/permissions.ts';
import type { Secrets } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getConnectorManagementAccessPolicySnapshot } from './access/management-policy.ts';
import { type InventoryItem, trackInventoryItem } from './connector-service/inventory.ts';
import type { ToolRuntimeDeps } from './gateway/assemble-runtime.ts';
import { getDefaultSocketPath, type IpcOptions } from './gateway/ipc-endpoint.ts';
import { mcpLazyLoadSetting } from './mcp-settings.ts';
import type { AuthorizationDeps } from './oauth/assemble-authorizations.ts';

export interface RuntimeDeps extends ToolRuntimeDeps, AuthorizationDeps {
  secrets: () => Pick<Secrets, 'encrypt' | 'decrypt'>;
  fetch: NetworkFetch;
  identity: IdentityStatusSource;
  /** Returns null while nobody is signed in or the server has not confirmed the identity. */
  getPolicyIdentity: () => { organizationId: string | null } | null;
  trackInventoryItem: (item: InventoryItem) => void;
  paths: Pick<PathManager, 'getChatWorkspacePath' | 'getIdentityMcpConfigPaths'>;
  /** The custom `mcp.json` of all accounts, or undefined if each identity has connectors of its own. */
  sharedCustomFile: string | undefined;
  onAccessPolicyChanged: (listener: () => void) => Dispose;
  clientApprovals: Pick<ClientApprovals, 'approveConnector'>;
  ipc: Omit<IpcOptions, 'createSharedServer'>;
  gatewayPort: number;
  /** Returns the path of the file through which local programs find the gateway. */
  configFile: () => string;
}

/** Returns what the runtime uses of the application. */
export function createRuntimeDeps(): RuntimeDeps {
  return {
    secrets: () => getShell().secrets,
    fetch: getNetworkRuntime().getFetch(),
    openSignInPage: (url, signal) => getShell().app.openSignInPage(url, signal),
    language: getLanguage,
    getUserId: () => getAuthManagerV2().getUser()?.id,
    builtinTools: BuiltinToolRegistry.getInstance(),
    identity: getAuthManagerV2(),
    trackInventoryItem,
    getPolicyIdentity: () => getAuthManagerV2().getConnectorPolicyIdentitySnapshot(),
    paths: pathManager,
    sharedCustomFile: pathManager.getSharedCustomMcpFile(),
    accessPolicy: getConnectorManagementAccessPolicySnapshot,
    onAccessPolicyChanged: AppProfile.onRuntimeChange,
    authorizer: createHostToolAuthorizer(),
    confirmations: toolConfirmationRegistry,
    clientApprovals: getClientApprovals(),
    ipc: {
      socketPath: () => getDefaultSocketPath(getDevizovevPath(), process.platform),
      platform: process.platform,
    },
    isLazyLoadEnabled: () => getSetting(mcpLazyLoadSetting),
    isRegistryDedupEnabled: isMcpToolRegistryDedupEnabled,
    gatewayPort: MCP_ADAPTOR_PORT,
    configFile: () => getDevizovevPath('mcp-adaptor.config'),
    log: createCategoryLogger('Mcp'),
  };
}
