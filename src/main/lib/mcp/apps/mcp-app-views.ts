import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { CallToolResult, ReadResourceResult, Tool } from '@modelcontextprotocol/client';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { GuardedTurn } from '#main/lib/permissions/guarded-turn.ts';
import type { HostToolRequest } from '#main/lib/permissions/host-tool-authorizer.ts';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import { DEFAULT_TURN_POLICY, type TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { SubChatRecord, ChatRecord } from '#shared/chats/chat-records.ts';
import {
  MCP_APP_ROUTE_ID_QUERY_PARAM,
  MCP_APP_SCHEME,
  type McpAppFrame,
} from '#shared/embedded-apps/mcp-app-frames.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { resolveHostMcpPermissionInvocation } from '#shared/mcp/permission-invocation.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import { collectMcpUiToolNames } from '../connector-service/ui-tools.ts';
import type { ConnectorAppTools } from '../connector-service/app-tools.ts';
import { generateAdaptorToolName, getToolNames } from '../gateway/tool-registry.ts';
import type { ToolTarget } from '../gateway/tool-router.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import { readResourceUri } from '../servers/execution-scope.ts';
import type { PageLogLine, PoolClient, ToolCallOptions } from '../servers/pool-client.ts';
import { getDocumentAddress } from './document-server.ts';
import type { FrameRoute, FrameRoutes, ViewedFile } from './frame-routes.ts';
import type { McpAppPresentationFact } from './presentation-fact.ts';
import { assertMcpAppToolResult, assertViewArguments } from './schema-checks.ts';
import { toToolResult } from './tool-result.ts';
import { getMcpToolNames, resolveMcpToolMeta, selectMcpUiClients } from './tool-names.ts';

interface Deps {
  routes: FrameRoutes;
  pool: Pick<McpClientPool, 'getAll' | 'get' | 'readResource'>;
  listRecords: (scope: LocalIdentityScope) => readonly ConnectorRecord[];
  appTools: Pick<ConnectorAppTools, 'callStandardMcpAppTool' | 'listMcpAppTools'>;
  findSubChat: (subChatId: string) => (SubChatRecord & { chat: ChatRecord }) | null;
  /** Runs a call with the user's approvals and the hooks. */
  callAuthorizedTool: (target: ToolTarget, request: HostToolRequest) => Promise<CallToolResult>;
}

export interface ViewToolCall {
  name: string;
  arguments?: Record<string, unknown>;
  signal?: AbortSignal;
}

interface ToolCallOfView extends ViewToolCall {
  isPreauthorized?: boolean;
}

/** Names the tool of an application that opens a file, and the conversation beside which it does. */
export interface FileView {
  serverName: string;
  toolName: string;
  chatId: string;
  subChatId: string;
  operationId: string;
  file: ViewedFile;
}

/** Names a page of a workbench package. The page gets `context` in place of a tool's input. */
export interface WorkbenchViewRequest {
  serverName: string;
  resourceUri: string;
  chatId: string;
  subChatId: string;
  title: string;
  context: Record<string, unknown>;
}

const log = createCategoryLogger('McpApp');

/** Begins the names that a view gets for its file. */
const fileResourcePrefix = 'nuvikwork-resource:';

/** The views of one server may have so many requests running. */
const maxRequests = 64;

/** Opens the views that belong to tool results, and relays their requests to the server that published them. */
export class McpAppViews {
  readonly #deps: Deps;
  /** The running requests by server, so that one that hangs holds up no views but its own. */
  readonly #requestCounts = new Map<string, number>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the names under which a conversation can contain calls of tools with a view. */
  listUiToolNames(scope: LocalIdentityScope): string[] {
    const rules = { getMcpToolNames, isSurfaceTool: () => false };
    return collectMcpUiToolNames(this.#listClients(scope), undefined, true, rules);
  }

  /** Opens the view of a tool call. Returns null if it has none. Throws if its result does not fit the tool's schema. */
  open(
    scope: LocalIdentityScope,
    subChatId: string,
    fact: McpAppPresentationFact | null,
  ): McpAppFrame | null {
    if (!fact || !isToolPart(fact.part)) return null;
    const { part, chatId } = fact;
    const invocation = resolveHostMcpPermissionInvocation(part.toolName, part.input);
    const clients = this.#listClients(scope);
    const options = { identitySdkAliases: true };
    const meta = resolveMcpToolMeta(invocation.toolName, clients, options);
    const resourceUri = readResourceUri(meta._meta);
    const { upstreamName: serverName, toolName } = meta;
    if (typeof resourceUri !== 'string' || !resourceUri.startsWith('ui://')) return null;
    const client = clients.find(({ name }) => name === serverName);
    const tool = client?.tools.find(({ name }) => name === toolName);
    if (!serverName || !tool) return null;
    const { toolCallId } = part;
    const view = { scope, chatId, subChatId, toolCallId, serverName, resourceUri };
    const call = { toolInput: invocation.toolInput, toolResult: toToolResult(part) };
    assertMcpAppToolResult(tool, call.toolResult);
    return this.#register(view, client!, tool, call);
  }

  /** Opens the view with which an application shows a file. Returns null if its tool has none. */
  openFile(
    scope: LocalIdentityScope,
    { serverName, toolName, operationId, ...view }: FileView,
  ): McpAppFrame | null {
    const client = this.#listClients(scope).find(({ name }) => name === serverName);
    const tool = client?.tools.find(({ name }) => name === toolName);
    const resourceUri = readResourceUri(tool?._meta ?? {});
    if (client?.runtimeOwner !== 'app-runtime' || !tool || typeof resourceUri !== 'string') {
      return null;
    }
    view.file.assertCurrent();
    const route = { ...view, scope, serverName, resourceUri, toolCallId: operationId };
    return this.#register(route, client, tool, { toolInput: {}, toolResult: { content: [] } });
  }

  /** Opens a page of a workbench package beside a conversation. Returns null if the package has ended. */
  openWorkbench(
    scope: LocalIdentityScope,
    { title, context, ...view }: WorkbenchViewRequest,
  ): McpAppFrame | null {
    const client = this.#deps.pool.get(scope, view.serverName);
    if (client?.vadavorId === undefined) return null;
    const tool = { name: 'view', title, inputSchema: { type: 'object' as const } };
    const route = { ...view, scope, toolCallId: randomUUID() };
    return this.#register(route, client, tool, {
      toolInput: context,
      toolResult: { content: [] },
    });
  }

  #register(
    view: Parameters<FrameRoutes['register']>[0],
    client: PoolClient,
    tool: Tool,
    call: Pick<McpAppFrame, 'toolInput' | 'toolResult'>,
  ): McpAppFrame {
    const publisher = client.runtimeOwner
      ? { application: client }
      : { connector: client.identityBinding };
    const route = this.#deps.routes.register({ ...view, ...publisher });
    return {
      routeId: route.routeId,
      address: getDocumentAddress(route),
      serverName: view.serverName,
      displayServerName: client.displayName ?? view.serverName,
      followsInteractions: client.isHostManaged === true,
      tool,
      ...call,
    };
  }

  async listTools(scope: LocalIdentityScope, routeId: string): Promise<Tool[]> {
    const { serverName } = this.#requireRoute(scope, routeId);
    return this.#deps.appTools.listMcpAppTools(scope, serverName);
  }

  /** Calls one of the tools that the server offers to its views. The user is asked as for the agent's calls. */
  async callTool(
    scope: LocalIdentityScope,
    routeId: string,
    call: ViewToolCall,
  ): Promise<CallToolResult> {
    const route = this.#requireRoute(scope, routeId);
    const client = this.#deps.pool.get(scope, route.serverName);
    const tool = client?.tools.find(({ name }) => name === call.name);
    assertViewArguments(call.arguments ?? {}, tool?.inputSchema);
    const signal = AbortSignal.any([route.signal, ...(call.signal ? [call.signal] : [])]);
    const prepare = async (): Promise<ToolCallOptions> => {
      const meta = await route.file?.getRequestMeta();
      signal.throwIfAborted();
      this.#requireRoute(scope, routeId);
      return meta ? { meta } : {};
    };
    return this.#runRequest(route, () =>
      this.callToolOf(scope, route, { ...call, signal }, prepare),
    );
  }

  /**
   * Calls a tool that a server offers to its views. `prepare` runs once the call is allowed, and returns what to send
   * with it. With `isPreauthorized`, the user is not asked, but the policy and the hooks still apply.
   */
  async callToolOf(
    scope: LocalIdentityScope,
    { serverName, subChatId }: { serverName: string; subChatId: string },
    { name, arguments: input = {}, signal: caller, isPreauthorized }: ToolCallOfView,
    prepare: () => Promise<ToolCallOptions>,
  ): Promise<CallToolResult> {
    const subChat = this.#deps.findSubChat(subChatId);
    const client = this.#deps.pool.get(scope, serverName);
    // The copy of a file from elsewhere belongs to no conversation, in which the user could be asked.
    const isOfCopy = subChatId === artifactSpaceSessionId;
    if (!client || !(subChat || isOfCopy)) throw new CodedError('REVOKED');
    const policy: TurnPolicy = isOfCopy
      ? { ...DEFAULT_TURN_POLICY, approvals: { answeredBy: 'none' } }
      : DEFAULT_TURN_POLICY;
    // A page of a workbench reaches nothing but the code of its own package, which it can also reach by messages.
    const isOwnCall = client.vadavorId !== undefined;
    const stop = new AbortController();
    const signal = AbortSignal.any([stop.signal, ...(caller ? [caller] : [])]);
    const cwd = subChat?.chat.worktreePath ?? '';
    const turn: GuardedTurn = {
      chatId: subChat?.chat.id ?? subChatId,
      subChatId,
      identityScope: scope,
      mode: subChat?.mode ?? 'agent',
      policy,
      signal,
      stop: () => stop.abort(),
    };
    const adaptorToolName = generateAdaptorToolName(client, name);
    const toolRoute = { adaptorToolName, upstreamName: serverName, originalToolName: name };
    const [toolName, ...aliases] = getToolNames(toolRoute);
    const connectorTool = { connector: serverName, name };
    const target: ToolTarget = {
      subject: { toolName, aliases, connectorTool, isForeign: !client.hasTrustedAnnotations },
      run: async (approved) => {
        const options = { ...(await prepare()), signal, cwd, ...(isOwnCall && { subChatId }) };
        const { appTools } = this.#deps;
        return appTools.callStandardMcpAppTool(scope, serverName, name, approved, options);
      },
    };
    return this.#deps.callAuthorizedTool(target, {
      ...target.subject,
      turn,
      signal,
      cwd,
      input,
      toolUseId: randomUUID(),
      parentToolUseId: null,
      sessionId: subChatId,
      ...((isPreauthorized || isOwnCall) && { isPreauthorized: true }),
    });
  }

  /** Hands a message to the code that published the view, and returns its answer. */
  async sendMessage(
    scope: LocalIdentityScope,
    routeId: string,
    message: { type: string; data: unknown },
  ): Promise<unknown> {
    const { serverName, subChatId } = this.#requireRoute(scope, routeId);
    const client = this.#deps.pool.get(scope, serverName);
    const answer = await client?.handleAppMessage?.({ ...message, subChatId, sourceId: routeId });
    this.#requireRoute(scope, routeId);
    return answer ?? null;
  }

  /** Writes what a view logs where the author of its package looks for it. */
  writeLog(scope: LocalIdentityScope, routeId: string, line: PageLogLine): void {
    const { serverName } = this.#requireRoute(scope, routeId);
    const client = this.#deps.pool.get(scope, serverName);
    if (client?.writePageLog) client.writePageLog(line);
    else log[line.level](line.message, { serverName });
  }

  /** Reads a resource of the server that published the view, which includes the view's own document. */
  async readResource(
    scope: LocalIdentityScope,
    routeId: string,
    uri: string,
    caller?: AbortSignal,
  ): Promise<ReadResourceResult> {
    const route = this.#requireRoute(scope, routeId);
    const { serverName, file } = route;
    const signal = caller ? AbortSignal.any([caller, route.signal]) : route.signal;
    if (uri.startsWith(fileResourcePrefix)) {
      if (!file) throw new Error('Local MCP App has no file binding');
      const content = await this.#runRequest(route, () => file.read(uri, signal));
      this.#requireRoute(scope, routeId);
      return content;
    }
    const assertCurrent = (): void => void this.#requireRoute(scope, routeId);
    return this.#runRequest(route, () =>
      this.#deps.pool.readResource(scope, serverName, uri, {
        signal,
        source: 'mcp_app',
        mcpAppRead: { resourceUri: uri, assertCurrent },
      }),
    );
  }

  /** Returns a signal that aborts when the page releases the frame. */
  getSignal(routeId: string): AbortSignal {
    return this.#deps.routes.find(routeId)?.signal ?? AbortSignal.abort();
  }

  /** Returns whether the document with this logical address is an open view of the server. */
  isViewOf(serverName: string, address: string): boolean {
    const { protocol, host, searchParams } = URL.parse(address) ?? {};
    const route = this.#deps.routes.find(searchParams?.get(MCP_APP_ROUTE_ID_QUERY_PARAM) ?? '');
    return (
      protocol === `${MCP_APP_SCHEME}:` &&
      route?.loadId === host &&
      route?.serverName === serverName
    );
  }

  /** Returns false once the view can no longer work, because its publisher was replaced or the frame was released. */
  isCurrent(scope: LocalIdentityScope, routeId: string): boolean {
    try {
      this.#requireRoute(scope, routeId);
      return true;
    } catch {
      return false;
    }
  }

  release(routeId: string): void {
    this.#deps.routes.release(routeId);
  }

  /** Throws "REVOKED" if the server's views have too many requests running, so that none of them floods it. */
  async #runRequest<Result>(
    { serverName }: FrameRoute,
    send: () => Promise<Result>,
  ): Promise<Result> {
    const counts = this.#requestCounts;
    const count = counts.get(serverName) ?? 0;
    if (count === maxRequests) {
      const message = 'Too many requests of MCP Apps are running';
      throw new CodedError('REVOKED', { message });
    }
    counts.set(serverName, count + 1);
    try {
      return await send();
    } finally {
      counts.set(serverName, counts.get(serverName)! - 1);
    }
  }

  #listClients(scope: LocalIdentityScope): PoolClient[] {
    const { pool, listRecords } = this.#deps;
    return selectMcpUiClients(pool.getAll(scope), scope, listRecords(scope));
  }

  #requireRoute(scope: LocalIdentityScope, routeId: string): FrameRoute {
    assertLocalIdentityScope(scope);
    const route = this.#deps.routes.find(routeId);
    if (!route || route.scope.identityKey !== scope.identityKey) throw new CodedError('REVOKED');
    assertLocalIdentityScope(route.scope);
    const { application, connector, file, serverName } = route;
    try {
      file?.assertCurrent();
      const client = this.#deps.pool.get(scope, serverName);
      // A connector that is switched off has no client. Its view works again once it is back as it was.
      const isReplaced = application
        ? client !== application
        : connector && client && !isDeepStrictEqual(client.identityBinding, connector);
      if (isReplaced) throw new CodedError('REVOKED');
    } catch (cause) {
      this.release(routeId);
      throw new CodedError('REVOKED', { message: 'Local MCP App mount is stale', cause });
    }
    return route;
  }
}
