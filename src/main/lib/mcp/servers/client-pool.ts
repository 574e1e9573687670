import type { CallToolResult, ReadResourceResult } from '@modelcontextprotocol/client';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import { type ConnectorDocument, findByName } from '../connectors/connector-document.ts';
import { resolveConnectionConfig } from '../markets/definitions/connection-config.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { ApplicationClients, type Registration } from './application-clients.ts';
import { type CloudBlockEvidence, readCloudBlockEvidence } from './connector-failure.ts';
import { listAllowedRecords } from './connector-execution.ts';
import type { ConnectorInstance } from './connector-instance.ts';
import { ConnectorSignIns } from './connector-sign-ins.ts';
import type { ExternalClient } from './external-connection.ts';
import { IdentityConnectorInstances } from './identity-connector-instances.ts';
import type { PoolClient } from './pool-client.ts';
import { ConnectorPreparation } from './preparation.ts';
import type { ServerEnvironment } from './server-connection.ts';
import { UpstreamCalls } from './upstream-calls.ts';

interface PoolDeps extends ServerEnvironment {
  store: Pick<IdentityConnectorConfigStore, 'catalog'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  log: CategoryLogger;
}

/** In-process connectors normally start within a second. After this time, listings no longer wait for them. */
const inProcessStartLimitMs = 30_000;

/** Holds every server whose tools engines can get: the identity's connectors and the clients of applications. */
export class McpClientPool {
  readonly instances: IdentityConnectorInstances;
  readonly applications: ApplicationClients;
  readonly #deps: PoolDeps;
  readonly #preparation: ConnectorPreparation;
  readonly #changed = new Emitter();
  readonly #toolsRefreshed = new Emitter();
  readonly #refreshes = new SingleFlight<string, void>();
  readonly #reconnects = new SingleFlight<string, void>();
  readonly #signIns: ConnectorSignIns;
  readonly #calls: UpstreamCalls;
  #isSuspended = false;
  #lifecycleGeneration = 0;
  #inProcessStart = { since: 0, done: Promise.resolve() };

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
    this.#signIns = new ConnectorSignIns({
      instances: this.instances,
      authorizations: deps.authorizations,
      findRecord(scope, name) {
        const record = findByName(store.catalog(scope), name);
        return record && { ...record, config: resolveConnectionConfig(record, log) };
      },
      reconnect: (scope, name) => this.reconnect(scope, name),
    });
    this.applications = new ApplicationClients({ changed, isSuspended: () => this.#isSuspended });
    this.#calls = new UpstreamCalls({
      instances: this.instances,
      get: (scope, name) => this.get(scope, name),
      reconnectOnce: (scope, name, reason) => this.reconnectOnce(scope, name, reason),
      log,
    });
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

  callTool(...call: Parameters<UpstreamCalls['callTool']>): Promise<CallToolResult> {
    return this.#calls.callTool(...call);
  }

  readResource(...read: Parameters<UpstreamCalls['readResource']>): Promise<ReadResourceResult> {
    return this.#calls.readResource(...read);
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

  /** Restarts one connector. Concurrent callers share one restart. */
  async reconnectOnce(scope: LocalIdentityScope, name: string, reason: string): Promise<void> {
    const key = JSON.stringify([scopeKeyOf(scope), name]);
    const { log } = this.#deps;
    if (this.#reconnects.isRunning(key))
      log.info('Waiting for in-flight reconnect', { name, reason });
    await this.#reconnects.run(key, async () => {
      log.info('Reconnecting upstream server after recoverable error', { name, reason });
      await this.reconnect(scope, name);
    });
  }

  /**
   * Signs the user in to a connector and reconnects it. Returns false if the sign-in was cancelled or superseded.
   * Throws if it fails otherwise.
   */
  startAuth(
    scope: LocalIdentityScope,
    name: string,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<boolean> {
    return this.#signIns.startMcpAuth(scope, name, signal);
  }

  /** Cancels the connector's running sign-in, if there is one. */
  cancelAuth(scope: LocalIdentityScope, name: string): void {
    this.#signIns.cancel(scope, name);
  }

  /** Signs the user out of a connector and reconnects it. */
  clearAuth(scope: LocalIdentityScope, name: string): Promise<void> {
    return this.#signIns.clear(scope, name);
  }

  /** While the lifecycle is suspended, nothing is synced or registered, and running preparations are abandoned. */
  setLifecycleSuspended(isSuspended: boolean, reason: string): void {
    if (isSuspended) this.#lifecycleGeneration++;
    this.#isSuspended = isSuspended;
    this.#deps.log.info('Connector lifecycle changed', { isSuspended, reason });
  }

  async syncIdentity(scope: LocalIdentityScope): Promise<void> {
    assertLocalIdentityScope(scope);
    if (this.#isSuspended) return;
    const records = listAllowedRecords(this.#deps.store.catalog(scope), this.#deps.accessPolicy());
    this.#signIns.retain(scope, records);
    await this.instances.sync(scope);
  }

  /** Closes every client, because its identity has signed out. */
  async deactivateIdentity(): Promise<void> {
    this.#lifecycleGeneration++;
    this.#signIns.cancelAll();
    this.applications.clear();
    await this.instances.close();
  }

  /** Makes listings wait for the in-process connectors, which have no instance until they have started. */
  trackInProcessStart(done: Promise<void>): void {
    this.#inProcessStart = { since: Date.now(), done };
  }

  /** Waits at most `limitMs` for connectors that are starting, and for a server only at the first listing. */
  async waitForTools(scope: LocalIdentityScope, limitMs: number): Promise<void> {
    const starting = this.instances.snapshot(scope).filter(({ status }) => status === 'pending');
    const { since, done } = this.#inProcessStart;
    const inProcessLimitMs = Math.min(limitMs, since + inProcessStartLimitMs - Date.now());
    await Promise.all([
      waitAtMost(inProcessLimitMs, done),
      ...starting.map((instance) =>
        waitAtMost(instance.createdAt + limitMs - performance.now(), instance.connect()),
      ),
    ]);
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
    const key = scopeKeyOf(scope);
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
}

function scopeKeyOf({ identityKey, activationId, identityVersion }: LocalIdentityScope): string {
  return JSON.stringify([identityKey, activationId, identityVersion]);
}
