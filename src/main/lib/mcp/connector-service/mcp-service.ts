import type { IdentityStatusSource } from '#main/auth/identity/follow-identity.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord, ConnectorState } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { requireRecord } from '../connectors/connector-document.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { ConnectorAuthorizations } from '../oauth/connector-authorizations.ts';
import type { IdentityConnectorCredentials } from '../oauth/connector-credentials.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import type { CloudBlockEvidence } from '../servers/connector-failure.ts';
import { ApiKeyConnectors } from './api-key-connectors.ts';
import { ConnectorAppTools } from './app-tools.ts';
import { BuiltinServers } from './builtin-servers.ts';
import { CliCommitSteps } from './cli/cli-commit.ts';
import { parseCliServerConfig } from './cli/cli-config.ts';
import { CliIdentityBindings } from './cli/identity-binding.ts';
import { McpConfigImport } from './config-import.ts';
import { exportIdentityConnectorDiagnostic } from './connector-diagnostic.ts';
import { ConnectorSignIn } from './connector-sign-in.ts';
import { ConnectorStatusReader, isHttpCli, type StatusClient } from './connector-status.ts';
import { ConnectorSwitches } from './connector-switches.ts';
import { CustomServers } from './custom-servers.ts';
import { DisabledConnectorTools } from './disabled-tools.ts';
import { EnableConflicts } from './enable-conflicts.ts';
import { ExtensionRegistry, type MarketUninstallResult } from './extensions.ts';
import { type InventoryItem, trackInventorySnapshot } from './inventory.ts';
import { type AdmissionDeps, assertConnectorAccess } from './manual-approval.ts';
import { getRecordProvenance } from './provenance.ts';
import { listServers } from './server-list.ts';
import { ConnectorServiceError } from './service-error.ts';
import { StatusSubscriptions } from './status-subscriptions.ts';
import { testRemoteConnection } from './test-connection.ts';

interface Deps extends AdmissionDeps {
  store: IdentityConnectorConfigStore;
  pool: McpClientPool;
  credentials: Pick<IdentityConnectorCredentials, 'hasToken'>;
  authorizations: Pick<ConnectorAuthorizations, 'clear'>;
  identity: IdentityStatusSource;
  /** Returns null while nobody is signed in or the server has not confirmed the identity. */
  getPolicyIdentity: () => { organizationId: string | null } | null;
  fetch: NetworkFetch;
  formatCloudBlock: (evidence: CloudBlockEvidence) => string;
  trackInventoryItem: (item: InventoryItem) => void;
  log: CategoryLogger;
}

export type RemovalResult =
  | { success: boolean; removalPath: 'custom' }
  | ({ removalPath: 'market' } & MarketUninstallResult);

/** A refresh answers after this time, even if a server is still connecting. */
const refreshWaitMs = 5000;

/** Implements the connector settings. Each part of them has a class of its own. */
export class McpService {
  readonly extensions = new ExtensionRegistry();
  readonly status: ConnectorStatusReader;
  readonly snapshots: StatusSubscriptions;
  readonly switches: ConnectorSwitches;
  readonly conflicts: EnableConflicts;
  readonly signIn: ConnectorSignIn;
  readonly customServers: CustomServers;
  readonly imports: McpConfigImport;
  readonly apiKeyConnectorWorkflow: ApiKeyConnectors;
  readonly builtinServers: BuiltinServers;
  readonly disabledTools: DisabledConnectorTools;
  readonly appTools: ConnectorAppTools;
  readonly cliBindings: CliIdentityBindings;
  readonly #deps: Deps;

  constructor(deps: Deps) {
    const { pool, credentials, identity, log } = deps;
    const extensions = () => this.extensions.current;
    const getCurrentOrgId = () => deps.getPolicyIdentity()?.organizationId ?? undefined;
    const appModeId = () => AppProfile.appModeId;
    const shared = { ...deps, extensions, getCurrentOrgId, appModeId };
    const { reloadInBackground } = this;
    this.#deps = deps;
    this.status = new ConnectorStatusReader({
      ...shared,
      hasToken: (scope, connectorId) => credentials.hasToken(scope, connectorId),
    });
    this.snapshots = new StatusSubscriptions({
      readServers: (scope) => this.status.readServers(scope),
      onChanged: this.onChanged,
      onIdentityChanged: identity.onLocalIdentityStatusChanged,
    });
    this.disabledTools = new DisabledConnectorTools(deps);
    this.appTools = new ConnectorAppTools({
      pool,
      getDisabledTools: (scope) => this.disabledTools.getDisabledConnectorTools(scope),
      log,
    });
    this.customServers = new CustomServers(deps);
    this.imports = new McpConfigImport(deps);
    this.apiKeyConnectorWorkflow = new ApiKeyConnectors({
      ...deps,
      testConnection: (scope, record, signal) => testRemoteConnection(scope, record, signal, deps),
    });
    this.builtinServers = new BuiltinServers({
      ...shared,
      disconnect: (scope, name) => pool.disconnect(scope, name),
      reloadInBackground,
    });
    this.conflicts = new EnableConflicts({ ...deps, reloadInBackground });
    this.signIn = new ConnectorSignIn({
      ...shared,
      notifySubscribers: this.snapshots.notifySubscribers,
    });
    this.cliBindings = new CliIdentityBindings(shared);
    const parseCliConfig = (name: string, entry: StoredServerConfig) =>
      parseCliServerConfig(name, entry, { ...shared, ...extensions() });
    const cliCommits = new CliCommitSteps({
      ...shared,
      managedCli: () => this.extensions.require('managedCli'),
      parseCliConfig,
      getAuthSession: () => identity.getLocalIdentityStatus().scope?.activationId,
    });
    const { builtinServers } = this;
    this.switches = new ConnectorSwitches({
      ...shared,
      builtinServers,
      cliCommits,
      parseCliConfig,
    });
  }

  /** Returns the identity's connectors as the settings show them. */
  getServers(scope: LocalIdentityScope): ConnectorState[] {
    const { store, pool, accessPolicy } = this.#deps;
    const document = store.catalog(scope);
    const clients = pool.getStatusClients(scope, document);
    const getState = ({ name, config }: ConnectorRecord, client?: StatusClient) => {
      if (isHttpCli(config)) return this.status.getCachedStatus(scope, name);
      return client && this.status.toMcpServerState(scope, client, config);
    };
    return listServers({ document, clients, policy: accessPolicy(), getState });
  }

  /** Fires whenever the result of `getServers` may have changed. */
  readonly onChanged = (listener: (event: unknown) => void): Dispose => {
    const { store, pool } = this.#deps;
    const disposals = [
      store.onChanged(listener),
      pool.onStateChange(listener),
      this.extensions.onCliChanged(() => listener(undefined)),
    ];
    return () => disposeAll(disposals);
  };

  createCustomMcpServer(...request: Parameters<CustomServers['createCustomMcpServer']>) {
    return this.customServers.createCustomMcpServer(...request);
  }

  updateCustomMcpServer(...request: Parameters<CustomServers['updateCustomMcpServer']>) {
    return this.customServers.updateCustomMcpServer(...request);
  }

  setServerEnabled(...request: Parameters<ConnectorSwitches['setServerEnabled']>) {
    return this.switches.setServerEnabled(...request);
  }

  setConnectorToolEnabled(
    ...request: Parameters<DisabledConnectorTools['setConnectorToolEnabled']>
  ) {
    return this.disabledTools.setConnectorToolEnabled(...request);
  }

  /** Removes a connector that the user has added or installed. */
  async removeServer(scope: LocalIdentityScope, name: string): Promise<RemovalResult> {
    const record = this.#deps.store.byName(scope, name);
    if (!record) {
      throw new ConnectorServiceError('MCP_SERVER_NOT_FOUND', `Server not found: ${name}`);
    }
    const { removalPath } = getRecordProvenance(record);
    if (removalPath === 'market') {
      const presets = AppProfile.connectors.presetServers();
      const market = this.extensions.require('market');
      return { ...(await market.uninstallMarketServer(name, presets)), removalPath };
    }
    if (removalPath === null) {
      const message = `Server is managed and cannot be removed: ${name}`;
      throw new ConnectorServiceError('MCP_SERVER_MANAGED', message);
    }
    this.#deps.store.mutateSync(scope, (document) => {
      const { connectorId } = requireRecord(document, name);
      document.connectors = document.connectors.filter(
        (known) => known.connectorId !== connectorId,
      );
      delete document.preferences.connectorDisabledTools[connectorId];
    });
    return { success: true, removalPath };
  }

  /** Restarts one connector, for example after the user has fixed its server. */
  async reconnectServer(scope: LocalIdentityScope, name: string): Promise<void> {
    const { store, pool, accessPolicy } = this.#deps;
    const record = requireRecord(store.catalog(scope), name);
    assertConnectorAccess(accessPolicy(), record, 'retry');
    if (isHttpCli(record.config)) await this.setServerEnabled(scope, name, true);
    else await pool.reconnect(scope, record.name);
  }

  /** Restarts every connector except those inside the application. */
  async refreshStatus(scope: LocalIdentityScope): Promise<{ success: true; count: number }> {
    const { pool, log } = this.#deps;
    try {
      await pool.instances.revokeConnectionLeases(({ isExternal }) => !isExternal);
      await waitAtMost(refreshWaitMs, pool.syncIdentity(scope));
      return { success: true, count: this.snapshots.getStatusSnapshot(scope).servers.length };
    } catch (error) {
      assertLocalIdentityScope(scope);
      const message = errorMessage(error) || 'Unknown error';
      log.warn('refreshMcpStatus error', { error: message });
      const text = `Failed to refresh MCP status: ${message}`;
      throw new ConnectorServiceError('MCP_REFRESH_FAILED', text, error);
    }
  }

  /** Writes a diagnostic file for the connector into the directory of the log files. */
  async getMcpServerLogPath(
    scope: LocalIdentityScope,
    name: string,
    directory: string,
  ): Promise<{ logPath: string }> {
    const document = this.#deps.store.catalog(scope);
    const record = requireRecord(document, name);
    const clients = this.#deps.pool.getStatusClients(scope, document);
    const logPath = await exportIdentityConnectorDiagnostic(scope, record, clients, directory);
    return { logPath };
  }

  /** Reports which connectors the user has. */
  trackInventorySnapshot(scope: LocalIdentityScope): Promise<void> {
    const extensions = () => this.extensions.current;
    return trackInventorySnapshot(scope, { ...this.#deps, extensions });
  }

  /** Applies the configuration to the pool without making the caller wait. */
  readonly reloadInBackground = (scope: LocalIdentityScope, reason: string): void => {
    const { pool, log } = this.#deps;
    pool.syncIdentity(scope).catch((error: unknown) => {
      log.warn('Failed to reload the connectors', { reason, error: errorMessage(error) });
    });
  };

  dispose(): void {
    this.snapshots.dispose();
    this.#deps.log.info('McpService disposed');
  }
}
