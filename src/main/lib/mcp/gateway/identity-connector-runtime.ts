import type {
  CallToolResult,
  ReadResourceResult,
  Resource,
  Tool,
} from '@modelcontextprotocol/server';
import type { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { isToolAllowedByPolicy } from '#main/lib/permissions/guarded-turn.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { type McpClientPool, waitAtMost } from '../servers/client-pool.ts';
import { describeLazyTools } from './lazy-tools.ts';
import type { CapabilityContext } from './runtime-capabilities.ts';
import { isOffered, type SessionCatalog } from './session-catalog.ts';
import {
  handleResourcesRead,
  listSessionResources,
  readSessionResource,
} from './session-resources.ts';
import type { ToolCalls, ToolRequest } from './tool-calls.ts';
import { type CatalogEntry, readCatalogUpstreamSync } from './tool-catalog.ts';

interface Deps {
  builtinTools: Pick<BuiltinToolRegistry, 'getTools'>;
  pool: Pick<
    McpClientPool,
    'instances' | 'preparePublicExternalConnectors' | 'refreshAllTools' | 'waitForTools'
  >;
  catalog: SessionCatalog;
  calls: Pick<ToolCalls, 'call'>;
  /** Returns false if engines must get every tool in full, however large the list is. */
  isLazyLoadEnabled: () => boolean;
}

interface ListOptions {
  signal: AbortSignal;
  /** "eager" lists every tool in full and "lazy" defers what can be deferred. By default the size decides. */
  mode?: string;
}

/** How long a listing waits for connectors that are starting. */
const startupBudgetMs = 5000;
/** Not every server announces tool changes, so a listing polls them this often and waits briefly. */
const refreshIntervalMs = 60_000;
const refreshBudgetMs = 300;
/** Connector tools are deferred once their definitions exceed this many characters (about 5,000 tokens). */
const maxListedLength = 20_000;
/** Some model APIs accept at most 128 tools, however small they are. */
const maxListedTools = 100;

/** Serves an engine session the built-in tools and the tools and resources of its identity's connectors. */
export class IdentityConnectorRuntimeService {
  readonly #deps: Deps;
  #refreshedAt = Date.now();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  listTools(context: CapabilityContext, { signal, mode }: ListOptions): Promise<Tool[]> {
    return context.runWithContext(signal, async () => {
      // An application's session depends on its tools, so it waits without a deadline.
      const deadline = context.agent.catalogContext ? undefined : Date.now() + startupBudgetMs;
      await this.preparePublicConnectors(context, signal, deadline);
      const [builtin, entries] = await Promise.all([
        this.#listBuiltinTools(context),
        this.#deps.catalog.listAll(context),
      ]);
      const deferrable = entries.filter(({ lazyLoadable }) => lazyLoadable);
      const isDeferred = this.#shouldDefer(deferrable, mode);
      context.deferredToolNames = isDeferred
        ? deferrable.map((entry) => entry.adaptorToolName)
        : [];
      if (!isDeferred) return [...builtin, ...entries.map(toListedTool)];
      const pinned = entries.filter(({ lazyLoadable }) => !lazyLoadable);
      return [...builtin, ...describeLazyTools(deferrable), ...pinned.map(toListedTool)];
    });
  }

  /** Waits for connectors that are starting, at most until `deadline` (in epoch milliseconds) if one is given. */
  async preparePublicConnectors(
    context: CapabilityContext,
    signal: AbortSignal,
    deadline?: number,
  ): Promise<void> {
    context.assertCurrentContext();
    if (!context.capabilities.includes('connectors')) return;
    const combined = AbortSignal.any([signal, context.getRevocationSignal()]);
    combined.throwIfAborted();
    const { scope } = context;
    const external = this.#deps.pool.preparePublicExternalConnectors(scope, combined);
    const waits: Promise<unknown>[] = [this.#waitForConnectors(scope, deadline)];
    if (external)
      waits.push(deadline === undefined ? external : waitAtMost(deadline - Date.now(), external));
    await untilAborted(Promise.all(waits), combined);
    await context.waitForAuthorization(combined);
  }

  /** Returns a digest that changes whenever the identity's connectors offer different tools. */
  digest(scope: LocalIdentityScope): string {
    const { upstreams, disabledMap } = this.#deps.catalog.readPolicy(scope);
    return canonicalJsonDigest(
      upstreams.filter(isOffered).map((upstream) => {
        const { name, displayName, runtimePolicy } = upstream;
        // Scoped tools count too, so each upstream is read as its own application sees it.
        const context = { appUpstreamName: runtimePolicy?.configurationOwner ?? name };
        const { visibleTools: tools } = readCatalogUpstreamSync({ disabledMap, context }, upstream);
        return [
          displayName,
          tools.map((tool) => toListedTool({ adaptorToolName: tool.name, tool })),
        ];
      }),
    );
  }

  callTool(context: CapabilityContext, request: ToolRequest): Promise<CallToolResult> {
    return this.#deps.calls.call(context, request);
  }

  async listResources(context: CapabilityContext, signal: AbortSignal): Promise<Resource[]> {
    if (!context.capabilities.includes('connectors')) return [];
    return context.runWithContext(signal, () =>
      listSessionResources(context, this.#deps.pool.instances, signal),
    );
  }

  /** Reads a resource that was listed to this session. */
  readResource(
    context: CapabilityContext,
    uri: string,
    signal: AbortSignal,
  ): Promise<ReadResourceResult> {
    return context.runWithContext(signal, () =>
      readSessionResource(context, this.#deps.pool.instances, uri, signal),
    );
  }

  /** Reads a resource from whichever upstream has it, for callers that never list resources. */
  routeResourceRead(
    context: CapabilityContext,
    uri: string,
    signal: AbortSignal,
  ): Promise<ReadResourceResult> {
    return context.runWithContext(signal, () =>
      handleResourcesRead(uri, this.#deps.catalog.createRequest(context), signal),
    );
  }

  async #waitForConnectors(scope: LocalIdentityScope, deadline?: number): Promise<void> {
    const { pool } = this.#deps;
    if (deadline === undefined) {
      const starting = pool.instances.snapshot(scope).filter(({ status }) => status === 'pending');
      await Promise.all(starting.map((instance) => instance.connect()));
    } else await pool.waitForTools(scope, deadline - Date.now());
    if (Date.now() - this.#refreshedAt <= refreshIntervalMs) return;
    this.#refreshedAt = Date.now();
    await pool.refreshAllTools(scope, { budgetMs: refreshBudgetMs });
  }

  async #listBuiltinTools(context: CapabilityContext): Promise<Tool[]> {
    const visibility = context.getVisibilityContext();
    const { executionEnv } = visibility;
    const tools = await this.#deps.builtinTools.getTools(visibility, { executionEnv });
    const { policy } = context.agent;
    return tools.filter(({ name }) =>
      isToolAllowedByPolicy(policy, [builtinToolPrefix + name, name]),
    );
  }

  #shouldDefer(entries: readonly CatalogEntry[], mode: ListOptions['mode']): boolean {
    if (entries.length === 0 || mode === 'eager' || !this.#deps.isLazyLoadEnabled()) return false;
    if (mode === 'lazy' || entries.length > maxListedTools) return true;
    return JSON.stringify(entries.map(toListedTool)).length > maxListedLength;
  }
}

function toListedTool(entry: Pick<CatalogEntry, 'adaptorToolName' | 'tool'>): Tool {
  const { title, description, inputSchema, annotations } = entry.tool;
  return { name: entry.adaptorToolName, title, description, inputSchema, annotations };
}
