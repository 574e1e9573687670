import type { Tool } from '@modelcontextprotocol/client';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorPreferences } from '#shared/mcp/connector.ts';
import type { ToolExecutionScope } from '../servers/execution-scope.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import type { ToolRegistry, ToolRoute } from './tool-registry.ts';
import {
  type DisabledTools,
  getVisibleToolsForMcpBinding,
  getVisibleToolsForMcpBindingSync,
} from './tool-visibility.ts';

export interface CatalogRequest {
  upstreams: readonly PoolClient[];
  toolRegistry: Pick<ToolRegistry, 'findTool' | 'getAll' | 'lookup'>;
  disabledMap: DisabledTools;
  context?: { appUpstreamName?: string; executionScope?: ToolExecutionScope };
}

interface CatalogSelection {
  upstreamName: string;
  tool: Tool;
  /** False for a tool that is always listed in full. */
  lazyLoadable: boolean;
}

/** A selected tool whose name the registry routes to it. */
export type CatalogEntry = CatalogSelection & ToolRoute;

export interface ToolCatalog {
  entries: CatalogEntry[];
  /** The upstreams whose tools could not be read. */
  unavailableSources: { upstream: PoolClient; error: unknown }[];
}

/** The upstreams that may be offered, and their tools that the user has switched off. */
export type ConnectorToolPolicy = Pick<CatalogRequest, 'upstreams' | 'disabledMap'>;

interface CatalogUpstream {
  upstream: PoolClient;
  visibleTools: readonly Tool[];
}

/**
 * Reads the tool switches, which are stored by connector id so that they survive a rename. If they cannot be
 * read, only applications are offered, because any connector tool might be one that the user has switched off.
 */
export function readConnectorToolPolicy(
  upstreams: readonly PoolClient[],
  readPreferences: () => Pick<ConnectorPreferences, 'connectorDisabledTools'>,
  log: CategoryLogger,
): ConnectorToolPolicy {
  const applications = upstreams.filter(({ runtimeOwner }) => runtimeOwner !== undefined);
  const withoutConnectors = { upstreams: applications, disabledMap: new Map() };
  if (applications.length === upstreams.length) return withoutConnectors;
  try {
    const { connectorDisabledTools } = readPreferences();
    const disabledMap = new Map(
      upstreams
        .filter(({ runtimeOwner }) => runtimeOwner === undefined)
        .map(({ name, identityBinding }) => [
          name,
          connectorDisabledTools[identityBinding?.connectorId ?? name] ?? [],
        ]),
    );
    return { upstreams, disabledMap };
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    if (hasErrorCode(error, 'IDENTITY_CONNECTOR_PREFERENCE_DENIED')) throw error;
    const fields = { error: errorMessage(error) };
    log.debug('Connector tools omitted because preferences are unavailable', fields);
    return withoutConnectors;
  }
}

/** Selects the tools that the agent may use. An upstream that cannot be read does not fail the others. */
export async function resolveAgentMcpToolSelection(
  request: CatalogRequest,
): Promise<{ selections: CatalogSelection[] } & Pick<ToolCatalog, 'unavailableSources'>> {
  const { upstreams, context } = request;
  context?.executionScope?.signal.throwIfAborted();
  const readings = await Promise.allSettled(
    upstreams.map((upstream) => readCatalogUpstream(request, upstream)),
  );
  const readable = readings.flatMap((reading) =>
    reading.status === 'fulfilled' ? [reading.value] : [],
  );
  const unavailableSources = readings.flatMap((reading, index) =>
    reading.status === 'rejected' ? [{ upstream: upstreams[index]!, error: reading.reason }] : [],
  );
  return { selections: selectCatalogTools(request, readable), unavailableSources };
}

/** Returns every tool that the agent may use, once each and in the order of the upstreams. */
export async function resolveAgentMcpToolCatalog(request: CatalogRequest): Promise<ToolCatalog> {
  const { selections, unavailableSources } = await resolveAgentMcpToolSelection(request);
  return { entries: catalogEntries(request, selections), unavailableSources };
}

/** Returns the tools that the lookup tools can find. The others are listed in full anyway. */
export async function resolveAgentMcpDiscoveryCatalog(
  request: CatalogRequest,
): Promise<ToolCatalog> {
  if (request.context?.executionScope) return resolveAgentMcpToolCatalog(request);
  const upstreams = request.upstreams.filter(({ lazyLoadable }) => lazyLoadable !== false);
  return resolveAgentMcpToolCatalog({ ...request, upstreams });
}

async function readCatalogUpstream(
  { disabledMap, context }: CatalogRequest,
  upstream: PoolClient,
): Promise<CatalogUpstream> {
  const appUpstreamName = context?.executionScope?.appUpstreamName ?? context?.appUpstreamName;
  const visibleTools = await getVisibleToolsForMcpBinding(upstream, disabledMap, appUpstreamName);
  return { upstream, visibleTools };
}

/** Reads an upstream's visible tools without waiting for a list that is still loading. */
export function readCatalogUpstreamSync(
  { disabledMap, context }: Pick<CatalogRequest, 'disabledMap' | 'context'>,
  upstream: PoolClient,
): CatalogUpstream {
  const appUpstreamName = context?.executionScope?.appUpstreamName ?? context?.appUpstreamName;
  return {
    upstream,
    visibleTools: getVisibleToolsForMcpBindingSync(upstream, disabledMap, appUpstreamName),
  };
}

function selectCatalogTools(
  { context, toolRegistry }: CatalogRequest,
  readable: readonly CatalogUpstream[],
): CatalogSelection[] {
  context?.executionScope?.signal.throwIfAborted();
  const selections = new Map<string, CatalogSelection>();
  const select = (upstream: PoolClient, tool: Tool, lazyLoadable: boolean): void => {
    const selection = { upstreamName: upstream.name, tool, lazyLoadable };
    selections.set(JSON.stringify([upstream.name, tool.name]), selection);
  };
  for (const { upstream, visibleTools } of readable) {
    for (const tool of visibleTools) select(upstream, tool, upstream.lazyLoadable !== false);
  }
  for (const granted of context?.executionScope?.tools ?? []) {
    const upstream = readable.find((each) => each.upstream.name === granted.upstreamName)?.upstream;
    const tool = upstream?.tools.find(({ name }) => name === granted.originalToolName);
    const route = toolRegistry.findTool(granted.upstreamName, granted.originalToolName);
    const isUnchanged =
      upstream?.status === 'connected' && route?.adaptorToolName === granted.adaptorToolName;
    if (tool && isUnchanged) select(upstream, tool, false);
  }
  return [...selections.values()];
}

/** Adds each selection's route, with the name by which the model calls the tool. */
function catalogEntries(
  { toolRegistry }: CatalogRequest,
  selections: readonly CatalogSelection[],
): CatalogEntry[] {
  return selections.flatMap((selection) => {
    const route = toolRegistry.findTool(selection.upstreamName, selection.tool.name);
    return route ? [{ ...selection, ...route }] : [];
  });
}
