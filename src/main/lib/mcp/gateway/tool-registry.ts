import { sha256Hex } from '#main/lib/system/digest.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { isToolVisibleToAudience } from './tool-visibility.ts';

/** Where a tool is that an agent knows by that name. */
export interface ToolRoute {
  adaptorToolName: string;
  upstreamName: string;
  originalToolName: string;
}

/** What models accept, less what stands in front of every name of ours. */
const maxNameLength = 128 - 'mcp__nk-builtin__'.length;
const separator = '__';

/** Leads from the names of tools, as agents call them, to the servers that have them. */
export class ToolRegistry {
  readonly #routes = new Map<string, ToolRoute>();

  constructor(upstreams: readonly Pick<PoolClient, 'name' | 'displayName' | 'tools'>[]) {
    for (const upstream of upstreams) {
      const offered = upstream.tools.filter((tool) => isToolVisibleToAudience(tool, 'model'));
      for (const { name: originalToolName } of offered) {
        const adaptorToolName = generateAdaptorToolName(upstream, originalToolName);
        // The first one keeps a name that several have.
        if (this.#routes.has(adaptorToolName)) continue;
        const route = { adaptorToolName, upstreamName: upstream.name, originalToolName };
        this.#routes.set(adaptorToolName, route);
      }
    }
  }

  lookup(adaptorToolName: string): ToolRoute | undefined {
    return this.#routes.get(adaptorToolName);
  }

  getAll(): ToolRoute[] {
    return [...this.#routes.values()];
  }
}

/** Where the names have to be changed for the model, a digest keeps them apart from similar ones. */
export function generateAdaptorToolName(
  { name, displayName = name }: Pick<PoolClient, 'name' | 'displayName'>,
  toolName: string,
): string {
  const exact = displayName + separator + toolName;
  const plain = [displayName, toolName].map(toWord).join(separator);
  if (plain === exact && plain.length <= maxNameLength) return plain;
  const digest = sha256Hex(JSON.stringify([displayName, toolName])).slice(0, 8);
  return `${plain.slice(0, maxNameLength - digest.length - 1)}_${digest}`;
}

/** The words of the name. Those that had to be changed are found in the registry as they were. */
export function parseAdaptorToolName(
  name: string,
): { serverName: string; toolName: string } | null {
  const [serverName = '', ...rest] = name.split(separator);
  return rest.length === 0 ? null : { serverName, toolName: rest.join(separator) };
}

function toWord(text: string): string {
  return text.replaceAll(/[^\w-]+/g, '-').replaceAll(/^-+|-+$/g, '') || 'server';
}
