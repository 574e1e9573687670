import type {
  CallToolResult,
  ReadResourceResult,
  Resource,
  Tool,
} from '@modelcontextprotocol/server';
import type { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { isForOthers } from '#shared/chat-session/turn-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ToolDisplay } from '#shared/mcp/tool-display.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { composioServerName } from '../gateway-providers/definitions/profiles.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import { runDirectoryPreparation } from '../upstream/directory-preparation.ts';
import { ToolDiscoveryPreparations } from './discovery-preparation.ts';
import { displayGatewayCall } from './display-calls.ts';
import { listIdentityBuiltinTools } from './identity-builtin-tools.ts';
import { describeLazyTools } from './lazy-tools.ts';
import { type HostedApplication, renderComposioApplications } from './model-texts.ts';
import type { CapabilityContext, ToolTurn } from './runtime-capabilities.ts';
import { type ApplicationTools, isOffered, type SessionCatalog } from './session-catalog.ts';
import {
  handleResourcesRead,
  listSessionResources,
  readSessionResource,
} from './session-resources.ts';
import type { ToolCalls, ToolRequest } from './tool-calls.ts';
import { type CatalogEntry, readCatalogUpstreamSync } from './tool-catalog.ts';

interface Deps {
  builtinTools: Pick<BuiltinToolRegistry, 'displayCall' | 'getTools'>;
  pool: Pick<
    McpClientPool,
    'getAll' | 'instances' | 'preparePublicExternalConnectors' | 'refreshAllTools' | 'waitForTools'
  >;
  catalog: SessionCatalog;
  calls: Pick<ToolCalls, 'call' | 'runAuthorizedCall'>;
  /** Returns false if engines must get every tool in full, however large the list is. */
  isLazyLoadEnabled: () => boolean;
  log: CategoryLogger;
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
  readonly #preparations: ToolDiscoveryPreparations;
  #refreshedAt = performance.now();
  #listHostedApplications: () => readonly HostedApplication[] = () => [];

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#preparations = new ToolDiscoveryPreparations({
      prepareDirectory: (scope) => ({ ready: this.#refreshTools(scope), release: () => {} }),
      log: deps.log,
    });
  }

  /** Reads the connectors' tool lists for a turn that has just started. */
  beginToolDiscoveryPreparation(turn: ToolTurn): { release: Dispose } {
    return this.#preparations.beginToolDiscoveryPreparation(turn);
  }

  /** Sets where to read the enabled applications of the hosted provider, which are described to the model. */
  setHostedApplications(list: () => readonly HostedApplication[]): Dispose {
    this.#listHostedApplications = list;
    return () => {
      if (this.#listHostedApplications === list) this.#listHostedApplications = () => [];
    };
  }

  listTools(context: CapabilityContext, { signal, mode }: ListOptions): Promise<Tool[]> {
    return context.runWithContext(signal, async () => {
      await this.preparePublicConnectors(context, signal, Date.now() + startupBudgetMs);
      const [builtin, entries] = await Promise.all([
        listIdentityBuiltinTools(context, this.#deps.builtinTools),
        this.#deps.catalog.listAll(context),
      ]);
      const deferrable = entries.filter(({ lazyLoadable }) => lazyLoadable);
      const isDeferred = this.#shouldDefer(deferrable, mode);
      context.deferredServices = isDeferred ? this.#listServices(context.scope, deferrable) : [];
      const applications = this.#describeHostedApplications(entries);
      if (!isDeferred) {
        const tools = entries.map(toListedTool);
        const first = entries.findIndex(isHosted);
        if (applications) {
          const tool = tools[first]!;
          tool.description = `${tool.description ?? ''}${applications}`;
        }
        return [...builtin, ...tools];
      }
      const pinned = entries.filter(({ lazyLoadable }) => !lazyLoadable);
      const lookup = describeLazyTools(applications);
      return [...builtin, ...lookup, ...pinned.map(toListedTool)];
    });
  }

  /** Waits for connectors that are starting, at most until `deadline` (in epoch milliseconds). */
  async preparePublicConnectors(
    context: CapabilityContext,
    signal: AbortSignal,
    deadline: number,
  ): Promise<void> {
    context.assertCurrentContext();
    if (!context.capabilities.includes('connectors')) return;
    const combined = AbortSignal.any([signal, context.getRevocationSignal()]);
    combined.throwIfAborted();
    const { scope } = context;
    const external = this.#deps.pool.preparePublicExternalConnectors(scope, combined);
    const waits: Promise<unknown>[] = [this.#waitForConnectors(context, deadline)];
    if (external) waits.push(waitAtMost(deadline - Date.now(), external));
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

  findApplicationTools(
    ...request: Parameters<SessionCatalog['findApplicationTools']>
  ): ApplicationTools | undefined {
    return this.#deps.catalog.findApplicationTools(...request);
  }

  /** Returns how to show a call that the session's engine makes, or undefined for an engine's own tool. */
  displayCall(
    context: CapabilityContext | undefined,
    toolName: string,
    input: unknown,
  ): ToolDisplay | undefined {
    const { builtinTools, catalog } = this.#deps;
    const readCatalog = () => context && catalog.readNames(context);
    return displayGatewayCall(toolName, input, { builtinTools, readCatalog });
  }

  callTool(context: CapabilityContext, request: ToolRequest): Promise<CallToolResult> {
    return this.#deps.calls.call(context, request);
  }

  /** Runs a call that belongs to no engine's session, such as a view's. */
  callAuthorizedTool(...call: Parameters<ToolCalls['runAuthorizedCall']>): Promise<CallToolResult> {
    return this.#deps.calls.runAuthorizedCall(...call);
  }

  async listResources(context: CapabilityContext, signal: AbortSignal): Promise<Resource[]> {
    if (!context.capabilities.includes('connectors') || !mayReadResources(context)) return [];
    return context.runWithContext(signal, () =>
      listSessionResources(context, this.#deps.pool.instances, signal),
    );
  }

  /** Reads a resource that was listed to this session. */
  async readResource(
    context: CapabilityContext,
    uri: string,
    signal: AbortSignal,
  ): Promise<ReadResourceResult> {
    assertMayReadResources(context);
    return context.runWithContext(signal, () =>
      readSessionResource(context, this.#deps.pool.instances, uri, signal),
    );
  }

  /** Reads a resource from whichever upstream has it, for callers that never list resources. */
  async routeResourceRead(
    context: CapabilityContext,
    uri: string,
    signal: AbortSignal,
  ): Promise<ReadResourceResult> {
    assertMayReadResources(context);
    return context.runWithContext(signal, () =>
      handleResourcesRead(uri, this.#deps.catalog.createRequest(context), signal),
    );
  }

  async #waitForConnectors(context: CapabilityContext, deadline: number): Promise<void> {
    const { pool } = this.#deps;
    const { scope } = context;
    await pool.waitForTools(scope, deadline - Date.now());
    const preparation = this.#preparations.resolveToolDiscoveryPreparation(context);
    await waitAtMost(refreshBudgetMs, preparation?.directory.ready ?? this.#refreshTools(scope));
  }

  /** Reads the tool lists again if they are due. A connector that fails keeps its previous tools. */
  async #refreshTools(scope: LocalIdentityScope): Promise<void> {
    if (performance.now() - this.#refreshedAt <= refreshIntervalMs) return;
    this.#refreshedAt = performance.now();
    try {
      await runDirectoryPreparation(() => this.#deps.pool.refreshAllTools(scope));
    } catch (error) {
      this.#deps.log.warn('Failed to refresh the tool lists', { error: errorMessage(error) });
    }
  }

  /** Returns the services behind the tools, as the user knows them. */
  #listServices(scope: LocalIdentityScope, entries: readonly CatalogEntry[]): string[] {
    const names = new Set(entries.map(({ upstreamName }) => upstreamName));
    const clients = this.#deps.pool.getAll(scope).filter(({ name }) => names.has(name));
    return clients.map(({ name, displayName = name }) => displayName);
  }

  #describeHostedApplications(entries: readonly CatalogEntry[]): string {
    const applications = entries.some(isHosted) ? this.#listHostedApplications() : [];
    return applications.length > 0 ? renderComposioApplications(applications) : '';
  }

  #shouldDefer(entries: readonly CatalogEntry[], mode: ListOptions['mode']): boolean {
    if (entries.length === 0 || mode === 'eager' || !this.#deps.isLazyLoadEnabled()) return false;
    if (mode === 'lazy' || entries.length > maxListedTools) return true;
    return JSON.stringify(entries.map(toListedTool)).length > maxListedLength;
  }
}

function isHosted({ upstreamName }: CatalogEntry): boolean {
  return upstreamName === composioServerName;
}

function toListedTool(entry: Pick<CatalogEntry, 'adaptorToolName' | 'tool'>): Tool {
  const { title, description, inputSchema, annotations } = entry.tool;
  return { name: entry.adaptorToolName, title, description, inputSchema, annotations };
}

/** Nobody is asked about a resource, as they are about a tool. So others get none from the owner's connectors. */
function mayReadResources({ agent: { policy } }: CapabilityContext): boolean {
  return !isForOthers(policy);
}

function assertMayReadResources(context: CapabilityContext): void {
  if (!mayReadResources(context)) throw new ConnectorError('IDENTITY_CONNECTOR_RESOURCE_NOT_OWNED');
}
