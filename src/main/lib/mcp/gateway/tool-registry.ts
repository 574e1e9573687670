import { sha256Hex } from '#main/lib/system/digest.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { isToolVisibleToAudience } from './tool-visibility.ts';

/** Links the name that engines call to an upstream's tool. */
export interface ToolRoute {
  adaptorToolName: string;
  upstreamName: string;
  originalToolName: string;
}

/** The strictest model API accepts 64 characters, and engines put the prefix in front. */
const maxNameLength = 64 - builtinToolPrefix.length;
/** A name that must be shortened keeps at least this much of the server's name. */
const minServerLength = 12;
const separator = '__';

type Upstream = Pick<PoolClient, 'name' | 'displayName' | 'getTitle' | 'tools'>;

/** Maps adaptor tool names to their upstreams. */
export class ToolRegistry {
  readonly #routes = new Map<string, ToolRoute>();
  /** The same routes by upstream and original name. */
  readonly #byTool = new Map<string, ToolRoute>();

  /** Pass all servers, also those that are not connected, so that no tool's name depends on which ones are. */
  constructor(upstreams: readonly Upstream[]) {
    const labels = upstreams.flatMap(({ name, displayName = name }) => [
      ...new Set([name, displayName]),
    ]);
    for (const upstream of upstreams) {
      const { name: upstreamName, displayName } = upstream;
      // Servers that are displayed under one name, such as two accounts, all go by their own names. Otherwise a call
      // that is meant for one account could reach the other.
      const isShared = labels.filter((label) => label === displayName).length > 1;
      const server = isShared ? { name: upstreamName } : upstream;
      for (const originalToolName of offeredToolNames(upstream)) {
        const adaptorToolName = generateAdaptorToolName(server, originalToolName);
        // Models accept each name only once. The server "a__b" has the tool "c", and "a" can have "b__c".
        if (this.#routes.has(adaptorToolName)) continue;
        const route = { adaptorToolName, upstreamName, originalToolName };
        this.#routes.set(adaptorToolName, route);
        this.#byTool.set(JSON.stringify([upstreamName, originalToolName]), route);
      }
    }
  }

  lookup(adaptorToolName: string): ToolRoute | undefined {
    return this.#routes.get(adaptorToolName);
  }

  findTool(upstreamName: string, originalToolName: string): ToolRoute | undefined {
    return this.#byTool.get(JSON.stringify([upstreamName, originalToolName]));
  }

  getAll(): ToolRoute[] {
    return [...this.#routes.values()];
  }
}

/** Skips rebuilds of the registry that would give the same routes. */
export class ToolRegistryDedup {
  #routes: string | undefined;

  /** Returns a new registry, or undefined if the upstreams offer the same tools as at the last rebuild. */
  rebuild(upstreams: readonly Upstream[]): ToolRegistry | undefined {
    const routes = JSON.stringify(
      upstreams.map((upstream) => [
        upstream.name,
        upstream.displayName ?? upstream.name,
        offeredToolNames(upstream),
      ]),
    );
    if (routes === this.#routes) return undefined;
    this.#routes = routes;
    return new ToolRegistry(upstreams);
  }
}

function offeredToolNames({ tools }: Upstream): string[] {
  return tools.filter((tool) => isToolVisibleToAudience(tool, 'model')).map(({ name }) => name);
}

/** Returns the server's name for the user. It tells two accounts apart that are displayed under one name. */
export function describeServer(upstream: Upstream, upstreams: readonly Upstream[]): string {
  const { name } = upstream;
  const title = titleOfServer(upstream);
  const isShared = upstreams.some((other) => other.name !== name && titleOfServer(other) === title);
  return isShared && name !== title ? `${title} (${name})` : title;
}

function titleOfServer({ name, displayName = name, getTitle }: Upstream): string {
  return getTitle?.() ?? displayName;
}

/** Returns a name that every model API accepts. An altered name ends in a digest, which keeps it unique. */
export function generateAdaptorToolName(
  { name, displayName = name }: Pick<PoolClient, 'name' | 'displayName'>,
  toolName: string,
): string {
  const server = toWord(displayName);
  const tool = toWord(toolName);
  const plain = server + separator + tool;
  if (plain === displayName + separator + toolName && plain.length <= maxNameLength) return plain;
  const suffix = `_${sha256Hex(JSON.stringify([displayName, toolName])).slice(0, 8)}`;
  const available = maxNameLength - suffix.length;
  // The server's name is shortened first, because the tool's name tells the model more.
  const serverLength = Math.max(minServerLength, available - separator.length - tool.length);
  return (server.slice(0, serverLength) + separator + tool).slice(0, available) + suffix;
}

/**
 * Returns the names by which policies, hook matchers and confirmations may refer to a tool. The first is the
 * unabridged one, so that a rule still applies when the name that engines see has been shortened.
 */
export function getToolNames(route: ToolRoute): [string, ...string[]] {
  const { adaptorToolName, upstreamName, originalToolName } = route;
  return [
    builtinToolPrefix + upstreamName + separator + originalToolName,
    builtinToolPrefix + toWord(upstreamName) + separator + toWord(originalToolName),
    builtinToolPrefix + adaptorToolName,
    adaptorToolName,
  ];
}

function toWord(text: string): string {
  return text.replaceAll(/[^\w-]+/g, '-').replaceAll(/^-+|(?<!-)-+$/g, '') || 'server';
}
