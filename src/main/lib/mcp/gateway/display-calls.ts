import type { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { displayCall } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { resolveHostMcpPermissionInvocation } from '#shared/mcp/permission-invocation.ts';
import { completeName } from '#shared/mcp/similar-names.ts';
import type { ToolDisplay } from '#shared/mcp/tool-display.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { titleOfTool } from '#shared/mcp/tool-title.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { lazyToolDescriptions } from './lazy-tools.ts';
import type { CatalogRequest } from './tool-catalog.ts';
import { describeServer } from './tool-registry.ts';

type Input = Record<string, unknown>;

interface Tools {
  builtinTools: Pick<BuiltinToolRegistry, 'displayCall'>;
  /** Reads the connectors' tools. It is called only for a tool that is not built in. */
  readCatalog: () => Pick<CatalogRequest, 'upstreams' | 'toolRegistry'> | undefined;
}

/** Returns how to show a call of a gateway tool, or undefined for an engine's own tool. */
export function displayGatewayCall(
  calledName: string,
  given: unknown,
  { builtinTools, readCatalog }: Tools,
): ToolDisplay | undefined {
  const { toolName, toolInput: input } = resolveHostMcpPermissionInvocation(calledName, given);
  if (!toolName.startsWith(builtinToolPrefix)) return undefined;
  const name = toolName.slice(builtinToolPrefix.length);
  const lookUp = lazyToolDescriptions[name];
  if (lookUp) return displayCall(lookUp, input);
  const display = builtinTools.displayCall(name, input);
  if (display) return display;
  const catalog = readCatalog();
  if (!catalog) return undefined;
  const { toolRegistry, upstreams } = catalog;
  const names = toolRegistry.getAll().map(({ adaptorToolName }) => adaptorToolName);
  const route = toolRegistry.lookup(completeName(name, names));
  const upstream = upstreams.find((known) => known.name === route?.upstreamName);
  if (!route || !upstream) return undefined;
  const connector = describeServer(upstream, upstreams);
  return displayConnectorCall(upstream, { connector, name: route.originalToolName }, input);
}

/**
 * Returns how to show a call of a connector's tool. A server that is not ours has no say in it beyond the name of its
 * tool, because a friendly title could hide what a call does.
 */
export function displayConnectorCall(
  { toolDescriptions = {}, getToolTitle }: Pick<PoolClient, 'toolDescriptions' | 'getToolTitle'>,
  { connector, name }: { connector: string; name: string },
  input: Input,
): ToolDisplay {
  const own = Object.hasOwn(toolDescriptions, name) ? toolDescriptions[name] : undefined;
  if (own) return displayCall(own, input);
  const title = getToolTitle?.(name) ?? (titleOfTool(name) || name);
  return { title, icon: 'plug', subject: connector };
}
