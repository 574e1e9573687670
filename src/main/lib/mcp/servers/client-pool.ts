import type { CallToolResult } from '@modelcontextprotocol/client';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import {
  type ConnectorAccessPolicySnapshot,
  decideConnectorAccess,
  getPooledSourceAccessDescriptor,
} from '../access/access-policy.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { ApplicationClients } from './application-clients.ts';
import { assertMcpExecutionRequest } from './execution-scope.ts';
import { IdentityConnectorInstances } from './identity-connector-instances.ts';
import type { PoolClient } from './pool-client.ts';
import type { ServerEnvironment } from './server-connection.ts';

interface PoolDeps extends ServerEnvironment {
  store: Pick<IdentityConnectorConfigStore, 'catalog'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  log: CategoryLogger;
}

/** A tool and the server that has it, by the names that the server gives. */
interface ToolPlace {
  upstreamName: string;
  originalToolName: string;
}

/** All servers whose tools agents may get: those that identities have configured, and those of applications. */
export class McpClientPool {
  readonly instances: IdentityConnectorInstances;
  readonly applications: ApplicationClients;
  readonly #deps: PoolDeps;
  readonly #changed = new Emitter();
  readonly #refreshes = new SingleFlight<string, void>();
  #isSuspended = false;

  /** A server has come or gone, or has other tools. */
  readonly onStateChange = this.#changed.on;

  constructor(deps: PoolDeps) {
    this.#deps = deps;
    const changed = (): void => this.#changed.emit();
    this.instances = new IdentityConnectorInstances({
      environment: deps,
      records: (scope) => this.#listAllowedRecords(scope),
      changed,
      log: deps.log,
    });
    this.applications = new ApplicationClients({ changed, isSuspended: () => this.#isSuspended });
  }

  /** Those whose tools the identity's agents may get. */
  getAll(scope: LocalIdentityScope): PoolClient[] {
    const configured = this.instances.snapshot(scope);
    const names = new Set(configured.map(({ name }) => name));
    // What the user has configured comes before a service that calls itself the same.
    const others = this.applications
      .list(scope)
      .filter(({ name, runtimeOwner }) => runtimeOwner || !names.has(name));
    return [...configured, ...others];
  }

  async callTool(
    scope: LocalIdentityScope,
    { upstreamName, originalToolName }: ToolPlace,
    input: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<CallToolResult> {
    assertLocalIdentityScope(scope);
    const upstream = this.getAll(scope).find(({ name }) => name === upstreamName);
    if (!upstream) throw new ConnectorError('IDENTITY_CONNECTOR_INSTANCE_STALE');
    assertMcpExecutionRequest(upstream, undefined, { toolName: originalToolName });
    return upstream.callTool(originalToolName, input, signal);
  }

  /** While it is suspended, servers neither come nor go. */
  setLifecycleSuspended(isSuspended: boolean, reason: string): void {
    this.#isSuspended = isSuspended;
    this.#deps.log.info('Connector lifecycle changed', { isSuspended, reason });
  }

  async syncIdentity(scope: LocalIdentityScope): Promise<void> {
    assertLocalIdentityScope(scope);
    if (!this.#isSuspended) await this.instances.sync(scope);
  }

  /** The identity has left: nothing may go on in its name. */
  async deactivateIdentity(): Promise<void> {
    this.applications.clear();
    await this.instances.close();
  }

  /** Waits for servers that are starting, each for so long after it was there first and never again. */
  async waitForTools(scope: LocalIdentityScope, limit: number): Promise<void> {
    const waits = this.instances
      .snapshot(scope)
      .filter(({ status }) => status === 'pending')
      .map(async (instance) => {
        const left = instance.createdAt + limit - Date.now();
        if (left <= 0) return;
        await Promise.race([instance.connect(), delay(left)]);
      });
    await Promise.all(waits);
  }

  /**
   * Asks all connected servers for their tools, since not every one tells when they change. With a budget, in
   * milliseconds, the caller waits no longer and the rest goes on.
   */
  async refreshAllTools(scope: LocalIdentityScope, { budgetMs = 0 } = {}): Promise<void> {
    const { activationId } = scope;
    const refresh = this.#refreshes.run(activationId, () => this.instances.refreshAll(scope));
    if (budgetMs <= 0) return refresh;
    // Whoever has left in the meantime misses nothing.
    await Promise.race([refresh.catch(() => {}), delay(budgetMs)]);
  }

  #listAllowedRecords(scope: LocalIdentityScope): ConnectorRecord[] {
    const { store, accessPolicy } = this.#deps;
    const policy = accessPolicy();
    return store
      .catalog(scope)
      .filter((record) => isIdentityConnectorExecutionAllowed(policy, record));
  }
}

/** Whether the connector may connect and be called. */
export function isIdentityConnectorExecutionAllowed(
  policy: ConnectorAccessPolicySnapshot,
  record: ConnectorRecord,
): boolean {
  const { source, name, config, enabled, claimState, configBucket } = record;
  if (!enabled || claimState !== undefined || configBucket === 'cliConnectors') return false;
  const connector = getPooledSourceAccessDescriptor(source, false, name, config);
  return (['connect', 'execute'] as const).every((action) =>
    decideConnectorAccess(policy, connector, action),
  );
}
