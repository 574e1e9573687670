import type {
  CallToolResult,
  ReadResourceResult,
  Resource,
  Tool,
} from '@modelcontextprotocol/server';
import {
  assertLocalIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type {
  BuiltinToolRegistry,
  HostToolCall,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { jsonDigest } from '#main/lib/system/digest.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { resolveHostMcpPermissionInvocation } from '#shared/mcp/permission-invocation.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import type { IdentityConnectorInstances } from '../servers/identity-connector-instances.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import {
  type HostMcpConfirmationLeaseRegistry,
  projectHostToolDenialToCallToolResult,
  refuseToolCall,
  resolveDisabledDirectToolDenial,
} from './call-control.ts';
import type { CapabilityContext } from './runtime-capabilities.ts';
import { listSessionResources, readSessionResource } from './session-resources.ts';
import {
  type CatalogEntry,
  type CatalogRequest,
  type ConnectorToolPolicy,
  readConnectorToolPolicy,
  resolveAgentMcpDiscoveryCatalog,
  resolveAgentMcpToolCatalog,
} from './tool-catalog.ts';
import { ToolRegistry, type ToolRoute } from './tool-registry.ts';
import { getVisibleToolsForMcpBindingSync } from './tool-visibility.ts';

interface Deps {
  builtinTools: Pick<BuiltinToolRegistry, 'callTool' | 'getTools'>;
  pool: Pick<
    McpClientPool,
    'callTool' | 'getAll' | 'instances' | 'refreshAllTools' | 'waitForTools'
  >;
  store: Pick<IdentityConnectorConfigStore, 'snapshot'>;
  confirmationLeases: HostMcpConfirmationLeaseRegistry;
  /** False: agents get all tools at once, however many there are. */
  isLazyLoadEnabled: () => boolean;
  log: CategoryLogger;
}

export interface ToolRequest {
  name: string;
  input: Record<string, unknown>;
  callId: string;
  signal: AbortSignal;
  headers: HostToolCall['headers'];
}

/** How long a list waits for servers that are just starting. */
const startingLimit = 5000;
/** Not every server tells when its tools change, so a list asks for them now and then, and waits a little. */
const refreshInterval = 60_000;
const refreshBudgetMs = 300;
/** With more of them than this, the tools of connectors are looked up by the agents that need them. */
const maxListedTools = 40;

/** The tools of a session: the built-in ones and those of the connectors that its identity has. */
export class IdentityConnectorRuntimeService {
  readonly #deps: Deps;
  #refreshedAt = Date.now();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async listTools({ scope, agent }: CapabilityContext): Promise<Tool[]> {
    const { builtinTools, pool, log } = this.#deps;
    await waitForChatIdentityScope(scope);
    return runWithChatIdentityScope(scope, async () => {
      await pool.waitForTools(scope, startingLimit);
      if (Date.now() - this.#refreshedAt > refreshInterval) {
        this.#refreshedAt = Date.now();
        await pool.refreshAllTools(scope, { budgetMs: refreshBudgetMs });
      }
      assertLocalIdentityScope(scope);
      const builtin = await builtinTools.getTools(agent);
      const { entries, unavailableSources } = await resolveAgentMcpToolCatalog(
        this.#catalogRequest(scope),
      );
      for (const { upstream, error } of unavailableSources) {
        const facts = { name: upstream.name, error: errorMessage(error) };
        log.warn('MCP discovery source unavailable', facts);
      }
      const hasLazyTools = (await this.listLazyTools(scope)).length > 0;
      const listed = entries.filter(({ lazyLoadable }) => !hasLazyTools || !lazyLoadable);
      return [
        ...builtin,
        ...listed.map(({ adaptorToolName, tool }) => toListedTool(adaptorToolName, tool)),
      ];
    });
  }

  /** The tools that agents have to look up; none when there are few enough to show them all. */
  async listLazyTools(scope: LocalIdentityScope): Promise<CatalogEntry[]> {
    if (!this.#deps.isLazyLoadEnabled()) return [];
    const { entries } = await resolveAgentMcpDiscoveryCatalog(this.#catalogRequest(scope));
    return entries.length > maxListedTools ? entries : [];
  }

  /** Another one whenever the connectors of the identity offer something else. */
  digest(scope: LocalIdentityScope): string {
    const { upstreams, disabledMap } = this.#readPolicy(scope);
    return jsonDigest(
      upstreams
        .filter(isOffered)
        .map((upstream) => [
          upstream.displayName,
          getVisibleToolsForMcpBindingSync(upstream, disabledMap).map((tool) =>
            toListedTool(tool.name, tool),
          ),
        ]),
    );
  }

  /** Also for a tool that the user has switched off. */
  findConnectorTool(scope: LocalIdentityScope, name: string): ToolRoute | undefined {
    return new ToolRegistry(this.#deps.pool.getAll(scope)).lookup(name);
  }

  listResources(session: CapabilityContext, signal: AbortSignal): Promise<Resource[]> {
    return this.#actFor(session, signal, (instances) =>
      listSessionResources(session, instances, signal),
    );
  }

  readResource(
    session: CapabilityContext,
    uri: string,
    signal: AbortSignal,
  ): Promise<ReadResourceResult> {
    return this.#actFor(session, signal, (instances) =>
      readSessionResource(session, instances, uri, signal),
    );
  }

  async callTool(session: CapabilityContext, request: ToolRequest): Promise<CallToolResult> {
    const turn = session.agent.getRunningTurn();
    if (!turn) return refuseToolCall('MCP_CAPABILITY_DENIED');
    const signal = AbortSignal.any([turn.signal, request.signal]);
    try {
      return await this.#actFor(session, signal, () =>
        this.#call(session, turn.hostTurnId, { ...request, signal }),
      );
    } catch (error) {
      const { name } = request;
      // The message may hold what a server has said, and that may be anything.
      this.#deps.log.warn('A tool call failed', { name, code: errorCode(error) });
      return refuseToolCall(describeFailure(error));
    }
  }

  async #call(
    { scope, agent }: CapabilityContext,
    turnId: string,
    { name, input, callId, signal, headers }: ToolRequest,
  ): Promise<CallToolResult> {
    const { builtinTools, confirmationLeases } = this.#deps;
    const { chatId, subChatId } = agent;
    const { toolName } = resolveHostMcpPermissionInvocation(name, input);
    const lease = confirmationLeases.acquire({ toolName, sourceChatId: chatId, subChatId });
    if ('denial' in lease) return projectHostToolDenialToCallToolResult(lease.denial);
    try {
      const call = { chatId, subChatId, turnId, callId, signal, headers };
      const answer = await builtinTools.callTool(name, input, call);
      return answer ?? (await this.callConnectorTool(scope, name, input, signal));
    } finally {
      lease.release();
    }
  }

  async callConnectorTool(
    scope: LocalIdentityScope,
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<CallToolResult> {
    const route = this.findConnectorTool(scope, name);
    if (!route) return refuseToolCall(`There is no tool "${name}" any more.`);
    const denial = resolveDisabledDirectToolDenial(route, this.#readPolicy(scope).disabledMap);
    if (denial) return projectHostToolDenialToCallToolResult(denial);
    return this.#deps.pool.callTool(scope, route, input, signal);
  }

  /** What was learned for one identity must not reach the next one. */
  async #actFor<Result>(
    { scope }: CapabilityContext,
    signal: AbortSignal,
    work: (instances: IdentityConnectorInstances) => Promise<Result>,
  ): Promise<Result> {
    await waitForChatIdentityScope(scope, signal);
    const result = await runWithChatIdentityScope(scope, () => work(this.#deps.pool.instances));
    await waitForChatIdentityScope(scope, signal);
    return result;
  }

  #catalogRequest(scope: LocalIdentityScope): CatalogRequest {
    const { upstreams, disabledMap } = this.#readPolicy(scope);
    const offered = upstreams.filter(isOffered);
    return { upstreams: offered, toolRegistry: new ToolRegistry(offered), disabledMap };
  }

  #readPolicy(scope: LocalIdentityScope): ConnectorToolPolicy {
    const { pool, store, log } = this.#deps;
    return readConnectorToolPolicy(
      pool.getAll(scope),
      () => store.snapshot(scope).preferences,
      log,
    );
  }
}

/** A server that has failed comes back when one of its tools is called. */
function isOffered({ status }: PoolClient): boolean {
  return status !== 'needs-auth';
}

function toListedTool(name: string, tool: Omit<Tool, 'name'>): Tool {
  const { title, description, inputSchema, annotations } = tool;
  return { name, title, description, inputSchema, annotations };
}

function describeFailure(error: unknown): string {
  const { cause } = error as Error;
  return cause instanceof Error ? `${errorMessage(error)}: ${cause.message}` : errorMessage(error);
}
