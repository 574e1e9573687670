import type { CallToolResult, ReadResourceResult } from '@modelcontextprotocol/client';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { canUseConnector, type ConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import { type ConnectorDocument, findByName } from '../connectors/connector-document.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { ApplicationClients, type Registration } from './application-clients.ts';
import { type CloudBlockEvidence, readCloudBlockEvidence } from './connector-failure.ts';
import type { ConnectorInstance } from './connector-instance.ts';
import { assertMcpExecutionRequest, type ToolExecutionScope } from './execution-scope.ts';
import type { ExternalClient } from './external-connection.ts';
import { IdentityConnectorInstances } from './identity-connector-instances.ts';
import type { PoolClient, ToolCallOptions } from './pool-client.ts';
import { ConnectorPreparation } from './preparation.ts';
import type { ServerEnvironment } from './server-connection.ts';

interface PoolDeps extends ServerEnvironment {
  store: Pick<IdentityConnectorConfigStore, 'catalog'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  log: CategoryLogger;
}

interface CallContext extends ToolCallOptions {
  signal: AbortSignal;
  executionScope?: ToolExecutionScope;
  /** Who makes the call: an agent (the default) or a server's view. */
  source?: 'agent' | 'mcp_app';
}

/** Holds every server whose tools engines can get: the identity's connectors and the clients of applications. */
export class McpClientPool {
  readonly instances: IdentityConnectorInstances;
  readonly applications: ApplicationClients;
  readonly #deps: PoolDeps;
  readonly #preparation: ConnectorPreparation;
  readonly #changed = new Emitter();
  readonly #toolsRefreshed = new Emitter();
  readonly #refreshes = new SingleFlight<string, void>();
  #isSuspended = false;
  #lifecycleGeneration = 0;

  /** Fires when a client is added or removed, or its status or tools change. */
  readonly onStateChange = this.#changed.on;
  readonly onToolsRefreshed = this.#toolsRefreshed.on;

  constructor(deps: PoolDeps) {
    const { store, accessPolicy, log } = deps;
    const changed = (): void => this.#changed.emit();
    const records = (scope: LocalIdentityScope) =>
      listAllowedRecords(store.catalog(scope), accessPolicy());
    this.#deps = deps;
    this.instances = new IdentityConnectorInstances({ environment: deps, records, changed, log });
    this.applications = new ApplicationClients({ changed, isSuspended: () => this.#isSuspended });
    const lifecycleGeneration = (): number => this.#lifecycleGeneration;
    this.#preparation = new ConnectorPreparation({ lifecycleGeneration, accessPolicy });
  }

  get(scope: LocalIdentityScope, name: string): PoolClient | undefined {
    return this.getAll(scope).find((client) => client.name === name);
  }

  getAll(scope: LocalIdentityScope): PoolClient[] {
    return [...this.instances.snapshot(scope), ...this.identityAppRuntimeClients(scope)];
  }

  getConnected(scope: LocalIdentityScope): PoolClient[] {
    return this.getAll(scope).filter(({ status }) => status === 'connected');
  }

  /** Returns the identity's application clients. A configured connector hides a service client of the same name. */
  identityAppRuntimeClients(scope: LocalIdentityScope, catalog?: ConnectorDocument): PoolClient[] {
    return this.applications.list(scope).filter(({ name, runtimeOwner }) => {
      if (runtimeOwner) return true;
      const configured = catalog ?? this.#deps.store.catalog(scope);
      return configured.identityKey === scope.identityKey && !findByName(configured, name);
    });
  }

  /** Returns the clients whose states are shown to the user. */
  getStatusClients(scope: LocalIdentityScope, catalog: ConnectorDocument): PoolClient[] {
    if (catalog.identityKey !== scope.identityKey) {
      throw new ConnectorError('IDENTITY_CONNECTOR_OWNER_MISMATCH');
    }
    const allowed = listAllowedRecords(catalog, this.#deps.accessPolicy());
    const connectors = this.instances
      .snapshot(scope)
      .filter(({ record }) =>
        allowed.some(({ connectorId }) => connectorId === record.connectorId),
      );
    return [...connectors, ...this.identityAppRuntimeClients(scope, catalog)];
  }

  /** Returns evidence if `error` shows that a firewall in front of a remote server has blocked the request. */
  getCloudBlockEvidence(
    scope: LocalIdentityScope,
    name: string,
    error: unknown,
  ): CloudBlockEvidence | undefined {
    const url = this.get(scope, name)?.originalConfig?.url;
    return url === undefined ? undefined : readCloudBlockEvidence(url, error);
  }

  async callTool(
    scope: LocalIdentityScope,
    { upstreamName, originalToolName }: { upstreamName: string; originalToolName: string },
    input: Record<string, unknown>,
    { signal, executionScope, source = 'agent', ...options }: CallContext,
  ): Promise<CallToolResult> {
    const client = this.#require(scope, upstreamName);
    assertMcpExecutionRequest(client, executionScope, { toolName: originalToolName });
    this.#deps.log.debug('Calling an upstream tool', { upstreamName, originalToolName, source });
    return client.callTool(originalToolName, input, signal, options);
  }

  async readResource(
    scope: LocalIdentityScope,
    name: string,
    uri: string,
    { signal, executionScope }: CallContext,
  ): Promise<ReadResourceResult> {
    const client = this.#require(scope, name);
    assertMcpExecutionRequest(client, executionScope, { resourceUri: uri });
    return client.readResource(uri, signal);
  }

  /** Makes an in-process client the backend of one of the identity's connector records, and connects it. */
  async registerIdentityExternalClient(
    scope: LocalIdentityScope,
    connectorId: string,
    client: ExternalClient,
  ): Promise<Registration> {
    const record = this.#deps.store
      .catalog(scope)
      .connectors.find((known) => known.connectorId === connectorId);
    if (!record) throw new ConnectorError('IDENTITY_EXTERNAL_CONNECTOR_NOT_BOUND');
    if (this.#isSuspended) {
      this.#deps.log.info('Skipping external client registration while lifecycle is suspended');
      return 'lifecycle_suspended';
    }
    this.#deps.log.info('Registering external client', {
      name: record.name,
      toolCount: client.tools.length,
    });
    this.instances.setExternalClient(connectorId, client);
    await this.reconnect(scope, record.name);
    return 'registered';
  }

  /** Closes one connector and aborts its calls. The next sync connects it again if it is still enabled. */
  async disconnect(scope: LocalIdentityScope, name: string): Promise<void> {
    assertLocalIdentityScope(scope);
    await this.instances.revokeConnectionLeases((instance) => instance.name === name);
  }

  /** Restarts one connector, whatever its status. The others are left as they are. */
  async reconnect(scope: LocalIdentityScope, name: string): Promise<void> {
    if (this.#isSuspended) return;
    await this.disconnect(scope, name);
    if (this.#isSuspended) return;
    await this.instances.sync(scope, []);
    await this.instances
      .snapshot(scope)
      .find((instance) => instance.name === name)
      ?.connect();
  }

  /** While the lifecycle is suspended, nothing is synced or registered, and running preparations are abandoned. */
  setLifecycleSuspended(isSuspended: boolean, reason: string): void {
    if (isSuspended) this.#lifecycleGeneration++;
    this.#isSuspended = isSuspended;
    this.#deps.log.info('Connector lifecycle changed', { isSuspended, reason });
  }

  async syncIdentity(scope: LocalIdentityScope): Promise<void> {
    assertLocalIdentityScope(scope);
    if (!this.#isSuspended) await this.instances.sync(scope);
  }

  /** Closes every client, because its identity has signed out. */
  async deactivateIdentity(): Promise<void> {
    this.#lifecycleGeneration++;
    this.applications.clear();
    await this.instances.close();
  }

  /** Waits for connectors that are starting, but for each only until `limitMs` after its creation. */
  async waitForTools(scope: LocalIdentityScope, limitMs: number): Promise<void> {
    const starting = this.instances.snapshot(scope).filter(({ status }) => status === 'pending');
    await Promise.all(
      starting.map((instance) =>
        waitAtMost(instance.createdAt + limitMs - Date.now(), instance.connect()),
      ),
    );
  }

  /** Asks the in-process connectors that load their tools on demand. Returns undefined if there are none. */
  preparePublicExternalConnectors(
    scope: LocalIdentityScope,
    signal: AbortSignal,
  ): Promise<unknown> | undefined {
    const due = this.instances
      .snapshot(scope)
      .filter(({ externalClient }) => externalClient?.prepareTools);
    if (due.length === 0) return undefined;
    return Promise.all(due.map((instance) => this.#prepareExternalConnector(instance, signal)));
  }

  /** Lists every server's tools again. With a budget the caller waits no longer, and the refresh goes on. */
  async refreshAllTools(scope: LocalIdentityScope, { budgetMs = 0 } = {}): Promise<void> {
    if (this.#isSuspended) return;
    const key = JSON.stringify([scope.identityKey, scope.activationId, scope.identityVersion]);
    const refresh = this.#refreshes.run(key, async () => {
      await this.instances.refreshAll(scope);
      this.#changed.emit();
      this.#toolsRefreshed.emit();
    });
    await (budgetMs > 0 ? waitAtMost(budgetMs, refresh) : refresh);
  }

  /** Never rejects: a connector that cannot be prepared keeps its previous tools. */
  async #prepareExternalConnector(instance: ConnectorInstance, signal: AbortSignal): Promise<void> {
    const client = instance.externalClient!;
    const lease = AbortSignal.any([signal, instance.lease]);
    const ticket = { generation: this.#lifecycleGeneration, lease };
    try {
      this.#preparation.assertHostConnectorAvailable(instance, ticket);
      const read = () => client.prepareTools!(lease);
      instance.updateExternalTools(
        client,
        await this.#preparation.readConnectorToolDirectory(instance, read, ticket),
      );
    } catch (error) {
      const fields = { name: instance.name, error: errorMessage(error) };
      this.#deps.log.warn('Failed to prepare an in-process connector', fields);
    }
  }

  #require(scope: LocalIdentityScope, name: string): PoolClient {
    assertLocalIdentityScope(scope);
    const client = this.get(scope, name);
    if (!client) throw new ConnectorError('IDENTITY_CONNECTOR_INSTANCE_STALE');
    return client;
  }
}

/** Returns whether the connector may be connected and called. */
export function isIdentityConnectorExecutionAllowed(
  policy: ConnectorAccessPolicySnapshot,
  record: ConnectorRecord,
): boolean {
  const { enabled, configBucket } = record;
  return (
    enabled && !needsSetup(record) && configBucket === undefined && canUseConnector(policy, record)
  );
}

export function needsSetup({ claimState, config }: ConnectorRecord): boolean {
  return claimState !== undefined || config.type === 'guided-setup';
}

function listAllowedRecords(
  catalog: ConnectorDocument,
  policy: ConnectorAccessPolicySnapshot,
): ConnectorRecord[] {
  return catalog.connectors.filter((record) => isIdentityConnectorExecutionAllowed(policy, record));
}

/** Waits for `work` until the time is up. The work goes on afterwards. */
export async function waitAtMost(milliseconds: number, work: Promise<unknown>): Promise<void> {
  if (milliseconds <= 0) return;
  try {
    await withDeadline(milliseconds, () => work);
  } catch (error) {
    if (!(error instanceof DeadlineError)) throw error;
  }
}
