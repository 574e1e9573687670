import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorStatus } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { McpServerState, McpServerStatus } from '#shared/mcp/status-snapshot.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { CloudBlockEvidence } from '../servers/connector-failure.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import type { PoolClient, PoolClientStatus } from '../servers/pool-client.ts';
import { getCliExecutionMode, isLocalTool } from './cli/execution-mode.ts';
import type { ConnectorServiceExtensions } from './extensions.ts';
import { hasMarketExecutionModeMismatch } from './market-definitions.ts';

export interface StatusDeps {
  store: Pick<IdentityConnectorConfigStore, 'catalog'>;
  pool: Pick<McpClientPool, 'getStatusClients' | 'getCloudBlockEvidence'>;
  extensions: () => Partial<ConnectorServiceExtensions>;
  getCurrentOrgId: () => string | undefined;
  /** Returns the text that tells the user that a firewall has blocked the connector. */
  formatCloudBlock: (evidence: CloudBlockEvidence) => string;
  /** Returns whether a token is stored for the connector. */
  hasToken: (scope: LocalIdentityScope, connectorId: string) => boolean;
}

/** A pool client with the facts that only connectors have. */
export type StatusClient = PoolClient & { hasAuthToken?: boolean; lastUpdated?: number };
type ServerEntries = ReadonlyMap<string, StoredServerConfig>;
type TokenReader = (name: string) => boolean;

const reinstallMessage = 'Connector execution mode changed; uninstall and reinstall this connector';

/** Describes the state of connectors from their pool clients and their configurations. */
export class ConnectorStatusReader {
  readonly #deps: StatusDeps;

  constructor(deps: StatusDeps) {
    this.#deps = deps;
  }

  readServers(scope: LocalIdentityScope): McpServerState[] {
    const catalog = this.#deps.store.catalog(scope);
    const entries = new Map(
      catalog.connectors.map(({ name, config, enabled }) => [name, { ...config, enabled }]),
    );
    const clients = this.#deps.pool.getStatusClients(scope, catalog);
    return this.projectStatusSnapshot(scope, entries, clients, this.#tokenReader(scope));
  }

  /** Lists the clients that every agent can use, and then the connectors that run as command-line tools. */
  projectStatusSnapshot(
    scope: LocalIdentityScope,
    entries: ServerEntries,
    clients: readonly PoolClient[],
    hasToken: TokenReader,
  ): McpServerState[] {
    const shown = clients.filter((client) => !isScoped(client));
    const tools = Array.from(entries).filter(
      ([, entry]) => isHttpCli(entry) && entry.enabled !== false,
    );
    return [
      ...shown.map((client) => this.toMcpServerState(scope, client, entries.get(client.name))),
      ...tools.map(([name, entry]) => this.#toCliState(name, entry, hasToken)),
    ];
  }

  toMcpServerState(
    scope: LocalIdentityScope,
    client: StatusClient,
    entry?: StoredServerConfig,
  ): McpServerState {
    const { name, tools, authLoopBlocked, hasAuthToken = false, lastUpdated = 0 } = client;
    const state = {
      name,
      isBuiltin: client.source === 'builtin_connector',
      lastUpdated,
      hasAuthToken,
      ...(authLoopBlocked !== undefined && { authLoopBlocked }),
    };
    if (entry && hasMarketExecutionModeMismatch(name, entry, this.#deps)) {
      return { ...state, status: 'failed', tools: [], error: reinstallMessage };
    }
    const error = this.#describeFailure(scope, client);
    return {
      ...state,
      status: mapPooledStatus(client.status),
      tools: tools.map((tool) => tool.name),
      ...(error !== undefined && { error }),
    };
  }

  getCachedStatus(scope: LocalIdentityScope, name: string): McpServerState | undefined {
    const catalog = this.#deps.store.catalog(scope);
    const record = catalog.connectors.find((known) => known.name === name);
    if (record && isHttpCli(record.config)) {
      return this.#toCliState(name, record.config, this.#tokenReader(scope));
    }
    const client = this.#deps.pool
      .getStatusClients(scope, catalog)
      .find((known) => known.name === name);
    return client && !isScoped(client)
      ? this.toMcpServerState(scope, client, record?.config)
      : undefined;
  }

  #tokenReader(scope: LocalIdentityScope): TokenReader {
    const { store, hasToken } = this.#deps;
    return (name) => {
      const record = store.catalog(scope).connectors.find((known) => known.name === name);
      return record !== undefined && hasToken(scope, record.connectorId);
    };
  }

  #describeFailure(scope: LocalIdentityScope, client: PoolClient): string | undefined {
    const { name, status, diagnosticFailure } = client;
    if (!diagnosticFailure) return undefined;
    const evidence =
      status === 'failed'
        ? this.#deps.pool.getCloudBlockEvidence(scope, name, {
            status: diagnosticFailure.httpStatus,
            message: diagnosticFailure.message,
          })
        : undefined;
    return evidence ? this.#deps.formatCloudBlock(evidence) : diagnosticFailure.message;
  }

  #toCliState(name: string, entry: StoredServerConfig, hasToken: TokenReader): McpServerState {
    const hasAuthToken = hasToken(name);
    const state = this.#deps.extensions().managedCli?.getCliState(name);
    return {
      name,
      status: getHttpCliStatus(state?.status, hasAuthToken || isLocalTool(entry)),
      tools: [],
      ...(state?.error !== undefined && { error: state.error }),
      isBuiltin: true,
      lastUpdated: Date.now(),
      hasAuthToken,
    };
  }
}

/** Returns whether the user has signed out of the connector and not signed in again. */
export function isSignedOut({ authType, _authResetByUser }: StoredServerConfig): boolean {
  return authType === 'oauth' && _authResetByUser === true;
}

export function mapPooledStatus(
  status: PoolClientStatus,
): Extract<ConnectorStatus, McpServerStatus> {
  return status === 'authenticating' ? 'discovering' : status;
}

export function isHttpCli(entry: StoredServerConfig): boolean {
  return getCliExecutionMode(entry) === 'managed_http_proxy';
}

/** A scoped client serves only the sessions of its application. */
export function isScoped({ runtimePolicy }: Pick<PoolClient, 'runtimePolicy'>): boolean {
  return runtimePolicy?.toolExposure === 'scoped';
}

function getHttpCliStatus(status: string | undefined, isSignedIn: boolean): McpServerStatus {
  if (status === 'failed' || status === 'unsupported-platform') return 'failed';
  if (!isSignedIn) return 'needs-auth';
  return status === 'ready' ? 'ready' : 'pending';
}
