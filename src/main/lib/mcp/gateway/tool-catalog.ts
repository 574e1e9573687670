import type { Tool } from '@modelcontextprotocol/client';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorPreferences } from '#shared/mcp/connector.ts';
import type { ToolExecutionScope } from '../servers/execution-scope.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import type { ToolRegistry, ToolRoute } from './tool-registry.ts';
import { generateAdaptorToolName } from './tool-registry.ts';
import { type DisabledTools, getVisibleToolsForMcpBinding } from './tool-visibility.ts';

export interface CatalogRequest {
  upstreams: readonly PoolClient[];
  toolRegistry: Pick<ToolRegistry, 'lookup'>;
  disabledMap: DisabledTools;
  context?: { appUpstreamName?: string; executionScope?: ToolExecutionScope };
}

/** A tool as agents get it, with the way to it. */
export interface CatalogEntry extends ToolRoute {
  tool: Tool;
  /** False: it is always listed in full. */
  lazyLoadable: boolean;
}

export interface ToolCatalog {
  entries: CatalogEntry[];
  /** Servers whose tools could not be read. */
  unavailableSources: { upstream: PoolClient; error: unknown }[];
}

/** The servers that may be offered, and what the user has switched off of them. */
export type ConnectorToolPolicy = Pick<CatalogRequest, 'upstreams' | 'disabledMap'>;

/**
 * What is switched off is kept by connector, so that a new name changes nothing. When it cannot be read, the
 * connectors are left out: better none of their tools than one that the user does not want.
 */
export function readConnectorToolPolicy(
  upstreams: readonly PoolClient[],
  readPreferences: () => ConnectorPreferences,
  log: CategoryLogger,
): ConnectorToolPolicy {
  const applications = upstreams.filter(({ runtimeOwner }) => runtimeOwner !== undefined);
  const withoutConnectors = { upstreams: applications, disabledMap: new Map() };
  if (applications.length === upstreams.length) return withoutConnectors;
  try {
    const { connectorDisabledTools } = readPreferences();
    const disabledMap = new Map(
      upstreams.map(({ name, identityBinding }) => [
        name,
        connectorDisabledTools[identityBinding?.connectorId ?? name] ?? [],
      ]),
    );
    return { upstreams, disabledMap };
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    const facts = { error: errorMessage(error) };
    log.warn('Connector tools omitted because preferences are unavailable', facts);
    return withoutConnectors;
  }
}

/** All tools that the agent may use, in the order of their servers, each once. */
export async function resolveAgentMcpToolCatalog(request: CatalogRequest): Promise<ToolCatalog> {
  const { upstreams, disabledMap, context = {} } = request;
  const { executionScope } = context;
  executionScope?.signal.throwIfAborted();
  const appUpstreamName = executionScope?.appUpstreamName ?? context.appUpstreamName;
  const readings = await Promise.allSettled(
    upstreams.map((upstream) =>
      getVisibleToolsForMcpBinding(upstream, disabledMap, appUpstreamName),
    ),
  );
  executionScope?.signal.throwIfAborted();
  const unavailableSources = readings.flatMap((reading, index) =>
    reading.status === 'rejected' ? [{ upstream: upstreams[index]!, error: reading.reason }] : [],
  );
  const readable = upstreams.map((upstream, index) => {
    const reading = readings[index]!;
    return { upstream, tools: reading.status === 'fulfilled' ? reading.value : [] };
  });
  return { entries: selectCatalogTools(request, readable), unavailableSources };
}

/** Only what an agent that looks for tools may find: all others are listed for it anyway. */
export async function resolveAgentMcpDiscoveryCatalog(
  request: CatalogRequest,
): Promise<ToolCatalog> {
  if (request.context?.executionScope) return resolveAgentMcpToolCatalog(request);
  const upstreams = request.upstreams.filter(({ lazyLoadable }) => lazyLoadable !== false);
  return resolveAgentMcpToolCatalog({ ...request, upstreams });
}

function selectCatalogTools(
  { toolRegistry, upstreams, context }: CatalogRequest,
  readable: readonly { upstream: PoolClient; tools: readonly Tool[] }[],
): CatalogEntry[] {
  const entries = new Map<string, CatalogEntry>();
  const add = (upstream: PoolClient, tool: Tool, lazyLoadable: boolean): void => {
    const adaptorToolName = generateAdaptorToolName(upstream, tool.name);
    const route = toolRegistry.lookup(adaptorToolName);
    // Another tool may have got the name before.
    if (route?.upstreamName !== upstream.name || route.originalToolName !== tool.name) return;
    entries.set(adaptorToolName, { ...route, tool, lazyLoadable });
  };
  for (const { upstream, tools } of readable) {
    for (const tool of tools) add(upstream, tool, upstream.lazyLoadable !== false);
  }
  for (const granted of context?.executionScope?.tools ?? []) {
    const upstream = upstreams.find(({ name }) => name === granted.upstreamName);
    const tool = upstream?.tools.find(({ name }) => name === granted.originalToolName);
    const isSame =
      upstream?.status === 'connected' &&
      generateAdaptorToolName(upstream, granted.originalToolName) === granted.adaptorToolName;
    if (tool && isSame) add(upstream, tool, false);
  }
  return [...entries.values()];
}
