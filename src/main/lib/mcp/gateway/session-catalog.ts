import { isToolAllowedByPolicy } from '#main/lib/permissions/guarded-turn.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { canUseConnector, type ConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import { isAwaitingAuthorization, type PoolClient } from '../servers/pool-client.ts';
import type { CapabilityContext } from './runtime-capabilities.ts';
import {
  type CatalogEntry,
  type CatalogRequest,
  type ConnectorToolPolicy,
  readConnectorToolPolicy,
  resolveAgentMcpDiscoveryCatalog,
  resolveAgentMcpToolCatalog,
  resolveAgentMcpToolSelection,
  type ToolCatalog,
} from './tool-catalog.ts';
import { getToolNames, ToolRegistry, ToolRegistryDedup, type ToolRoute } from './tool-registry.ts';
import { getVisibleToolsForMcpBindingSync } from './tool-visibility.ts';

export interface SessionCatalogDeps {
  pool: Pick<McpClientPool, 'getAll'>;
  store: Pick<IdentityConnectorConfigStore, 'catalog' | 'preference'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  isRegistryDedupEnabled: () => boolean;
  /** Returns the connectors whose command-line tool takes the place of their MCP tools. */
  getCliToolExclusions?: (
    scope: LocalIdentityScope,
    connectors: readonly Pick<ConnectorRecord, 'name' | 'connectorId' | 'configRevision'>[],
  ) => ReadonlySet<string>;
  log: CategoryLogger;
}

interface ConnectorToolCatalog extends ConnectorToolPolicy {
  /** The identity's connectors that are not connected, if they were asked for. */
  inactive: PoolClient[];
  /** The records of the connectors in `upstreams` and `inactive`. */
  records: ConnectorRecord[];
}

export interface ApplicationTools {
  client: PoolClient;
  tools: readonly ToolRoute[];
}

/** Resolves which connector and application tools an engine session may use. */
export class SessionCatalog {
  readonly #deps: SessionCatalogDeps;
  #toolRegistry = new ToolRegistry([]);
  readonly #toolRegistryDedup = new ToolRegistryDedup();

  constructor(deps: SessionCatalogDeps) {
    this.#deps = deps;
  }

  readPolicy(scope: LocalIdentityScope): ConnectorToolPolicy {
    const { pool, store, log } = this.#deps;
    return readConnectorToolPolicy(
      this.#withoutCliConnectors(scope, pool.getAll(scope)),
      () => ({ connectorDisabledTools: store.preference(scope, 'connectorDisabledTools') }),
      log,
    );
  }

  /** Returns the identity's connected upstreams with their switches, independently of any session. */
  getConnectorToolCatalog(
    scope: LocalIdentityScope,
    includeInactive = false,
  ): ConnectorToolCatalog {
    const { upstreams: all, disabledMap } = this.readPolicy(scope);
    const upstreams = all.filter(({ status }) => status === 'connected');
    const inactive = all.filter(
      (client) => includeInactive && client.identityBinding && !upstreams.includes(client),
    );
    const ids = new Set(
      [...upstreams, ...inactive].map(({ identityBinding }) => identityBinding?.connectorId),
    );
    const records = this.#deps.store
      .catalog(scope)
      .connectors.filter(({ connectorId }) => ids.has(connectorId));
    return { upstreams, inactive, disabledMap, records };
  }

  /** Returns the adaptor names of the tools on offer. `appUpstreamName` adds those of one application. */
  getEffectiveToolNames(
    scope: LocalIdentityScope,
    options: { includeAppRuntimeTools?: boolean; appUpstreamName?: string } = {},
  ): string[] {
    const { includeAppRuntimeTools, appUpstreamName } = options;
    const { upstreams, inactive, disabledMap } = this.getConnectorToolCatalog(scope, true);
    const registry = new ToolRegistry([...upstreams, ...inactive]);
    return upstreams
      .filter(
        ({ name, runtimeOwner, vadavorId }) =>
          !runtimeOwner ||
          (includeAppRuntimeTools && vadavorId === undefined) ||
          name === appUpstreamName,
      )
      .flatMap((upstream) =>
        getVisibleToolsForMcpBindingSync(upstream, disabledMap, appUpstreamName).flatMap(
          ({ name }) => registry.findTool(upstream.name, name)?.adaptorToolName ?? [],
        ),
      );
  }

  /** Returns an application's client with the tools that it offers to agents now, or undefined if it has none. */
  findApplicationTools(
    scope: LocalIdentityScope,
    serverName: string,
  ): ApplicationTools | undefined {
    const { upstreams, disabledMap } = this.readPolicy(scope);
    const client = upstreams.find(({ name }) => name === serverName);
    if (!client) return undefined;
    const registry = new ToolRegistry(upstreams);
    const owner = client.runtimePolicy?.configurationOwner ?? serverName;
    const visible = getVisibleToolsForMcpBindingSync(client, disabledMap, owner);
    const tools = visible.flatMap(({ name }) => registry.findTool(serverName, name) ?? []);
    return { client, tools };
  }

  /** Returns what tells whose tool a name is. The user's switches are not read, because each call is shown twice. */
  readNames({
    scope,
    capabilities,
  }: CapabilityContext): Pick<CatalogRequest, 'upstreams' | 'toolRegistry'> {
    const isOffered = capabilities.includes('connectors');
    const upstreams = isOffered
      ? this.#withoutCliConnectors(scope, this.#deps.pool.getAll(scope))
      : [];
    return { upstreams, toolRegistry: this.#rebuildToolRegistry(upstreams) };
  }

  /** Builds the session's catalogue request from the current state of the pool. */
  createRequest(context: CapabilityContext): CatalogRequest {
    const policy = this.readPolicy(context.scope);
    const upstreams = context.capabilities.includes('connectors') ? policy.upstreams : [];
    // The names of the tools must not depend on who asks for a turn.
    const toolRegistry = this.#rebuildToolRegistry(upstreams);
    const { requester, workbench } = context.agent.policy;
    return {
      ...policy,
      upstreams: upstreams.filter(
        ({ audience, vadavorId }) =>
          (audience?.includes(requester) ?? true) &&
          (vadavorId === undefined || vadavorId === workbench?.vadavorId),
      ),
      toolRegistry,
      context: context.agent.catalogContext,
    };
  }

  /** Returns every tool that the session is offered. */
  listAll(context: CapabilityContext): Promise<CatalogEntry[]> {
    return this.#list(context, resolveAgentMcpToolCatalog);
  }

  /** Returns the tools that the session can find through the lookup tools. */
  listDiscoverable(context: CapabilityContext): Promise<CatalogEntry[]> {
    return this.#list(context, resolveAgentMcpDiscoveryCatalog);
  }

  /** Returns whether `client` is a connected application of the session's identity that the access policy allows. */
  isCurrentApp({ capabilities, scope, agent }: CapabilityContext, client: PoolClient): boolean {
    const { name, source, status, appRuntimeIdentityScope } = client;
    return (
      capabilities.includes('connectors') &&
      status === 'connected' &&
      isApplication(client) &&
      appRuntimeIdentityScope !== undefined &&
      isSameIdentityScope(appRuntimeIdentityScope, scope) &&
      (client.vadavorId === undefined || client.vadavorId === agent.policy.workbench?.vadavorId) &&
      canUseConnector(this.#deps.accessPolicy(), { source, name })
    );
  }

  /** Throws `IDENTITY_CONNECTOR_TOOL_NOT_FOUND` unless the session may call this tool of the application now. */
  async assertCurrentAppTool(
    context: CapabilityContext,
    client: PoolClient,
    toolName: string,
  ): Promise<void> {
    const isAllowed =
      this.isCurrentApp(context, client) &&
      (await this.hasTool(this.createRequest(context), client, toolName)) &&
      this.isCurrentApp(context, client);
    if (!isAllowed) throw new ConnectorError('IDENTITY_CONNECTOR_TOOL_NOT_FOUND');
  }

  /** Returns whether the visibility rules show this tool of `client` to the session that made the request. */
  async hasTool(request: CatalogRequest, client: PoolClient, toolName: string): Promise<boolean> {
    const upstreams = request.upstreams.filter((upstream) => upstream === client);
    const { selections } = await resolveAgentMcpToolSelection({ ...request, upstreams });
    return selections.some(({ tool }) => tool.name === toolName);
  }

  #withoutCliConnectors(
    scope: LocalIdentityScope,
    clients: readonly PoolClient[],
  ): readonly PoolClient[] {
    const connectors = clients.flatMap(({ name, identityBinding }) =>
      identityBinding ? [{ name, ...identityBinding }] : [],
    );
    const excluded = this.#deps.getCliToolExclusions?.(scope, connectors);
    if (!excluded?.size) return clients;
    return clients.filter(({ name, identityBinding }) => !identityBinding || !excluded.has(name));
  }

  #rebuildToolRegistry(upstreams: readonly PoolClient[]): ToolRegistry {
    const { isRegistryDedupEnabled, log } = this.#deps;
    if (!isRegistryDedupEnabled()) return new ToolRegistry(upstreams);
    const rebuilt = this.#toolRegistryDedup.rebuild(upstreams);
    if (rebuilt) {
      this.#toolRegistry = rebuilt;
      const count = upstreams.reduce((sum, { tools }) => sum + tools.length, 0);
      log.info(`Registered ${count} tools from ${upstreams.length} upstreams`);
    }
    return this.#toolRegistry;
  }

  async #list(
    context: CapabilityContext,
    resolve: (request: CatalogRequest) => Promise<ToolCatalog>,
  ): Promise<CatalogEntry[]> {
    const request = this.createRequest(context);
    const upstreams = request.upstreams.filter((upstream) =>
      isApplication(upstream) ? this.isCurrentApp(context, upstream) : isOffered(upstream),
    );
    const { entries, unavailableSources } = await resolve({ ...request, upstreams });
    for (const { upstream, error } of unavailableSources) {
      const fields = { name: upstream.name, error: errorMessage(error) };
      this.#deps.log.warn('MCP discovery source unavailable', fields);
    }
    const { policy } = context.agent;
    return entries.filter((entry) => isToolAllowedByPolicy(policy, getToolNames(entry)));
  }
}

export function isApplication({ runtimeOwner, source }: PoolClient): boolean {
  return runtimeOwner === 'app-runtime' || source === 'nkapp';
}

/** A failed connector stays on offer, because a call reconnects it. */
export function isOffered(client: PoolClient): boolean {
  return client.status !== 'needs-setup' && !isAwaitingAuthorization(client);
}
