import type { CallToolResult, ReadResourceResult, Tool } from '@modelcontextprotocol/client';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isOffered } from '../gateway/session-catalog.ts';
import { type DisabledTools, isToolVisibleToMcpApp } from '../gateway/tool-visibility.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import type { PoolClient, ToolCallOptions } from '../servers/pool-client.ts';
import { isScoped } from './connector-status.ts';
import { ConnectorServiceError } from './service-error.ts';

interface Deps {
  pool: Pick<McpClientPool, 'callTool' | 'get' | 'readResource'>;
  getDisabledTools: (scope: LocalIdentityScope) => DisabledTools;
  log: CategoryLogger;
}

interface AppCallOptions extends ToolCallOptions {
  signal?: AbortSignal;
}

export type ResourceReadResult =
  | { success: true; contents: ReadResourceResult['contents'] }
  | { success: false; contents: []; error: string };

/** Names the code of a failed call in the `_meta` of its result. */
export const callErrorCodeKey = 'nuvikwork/errorCode';

/** Serves the views that connectors show in the workbench. */
export class ConnectorAppTools {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async listMcpAppTools(scope: LocalIdentityScope, name: string): Promise<Tool[]> {
    const client = this.#requireOffered(scope, name);
    const tools = await getVisibleToolsForApp(client, this.#deps.getDisabledTools(scope));
    return tools.map(buildForwardedToolDescriptor);
  }

  /** Calls any tool that is switched on. A failure is returned as a result, never thrown. */
  callTool(
    scope: LocalIdentityScope,
    name: string,
    toolName: string,
    args?: Record<string, unknown>,
    options?: AppCallOptions,
  ): Promise<CallToolResult> {
    const select = (client: PoolClient) =>
      getEnabledTools(client, this.#deps.getDisabledTools(scope));
    return this.#call('callMcpServerTool error', select, { scope, name, toolName, args, options });
  }

  /** Works like `callTool`, but only for tools that the server lets its views call. */
  callStandardMcpAppTool(
    scope: LocalIdentityScope,
    name: string,
    toolName: string,
    args?: Record<string, unknown>,
    options?: AppCallOptions,
  ): Promise<CallToolResult> {
    const select = (client: PoolClient) =>
      getVisibleToolsForApp(client, this.#deps.getDisabledTools(scope));
    const call = { scope, name, toolName, args, options };
    return this.#call('callStandardMcpAppTool error', select, call);
  }

  async readResource(
    scope: LocalIdentityScope,
    name: string,
    uri: string,
    signal: AbortSignal = new AbortController().signal,
  ): Promise<ResourceReadResult> {
    try {
      const client = this.#deps.pool.get(scope, name);
      if (client && isScoped(client)) {
        const message = 'MCP resource requires its execution scope';
        throw new ConnectorServiceError('MCP_EXECUTION_SCOPE_REQUIRED', message);
      }
      const { contents } = await this.#deps.pool.readResource(scope, name, uri, { signal });
      return { success: true, contents };
    } catch (error) {
      const message = errorMessage(error);
      this.#deps.log.warn('readMcpResource error', { name, uri, error: message });
      return { success: false, contents: [], error: message };
    }
  }

  async #call(
    failureLog: string,
    select: (client: PoolClient) => Promise<readonly Tool[]>,
    call: {
      scope: LocalIdentityScope;
      name: string;
      toolName: string;
      args?: Record<string, unknown>;
      options?: AppCallOptions;
    },
  ): Promise<CallToolResult> {
    const { scope, name, toolName, args = {}, options = {} } = call;
    const { signal = new AbortController().signal, ...rest } = options;
    try {
      const tools = await select(this.#requireOffered(scope, name));
      if (!tools.some((tool) => tool.name === toolName)) {
        const message = `MCP App tool is unavailable: ${name}.${toolName}`;
        throw new ConnectorServiceError('MCP_TOOL_NOT_FOUND', message);
      }
      const route = { upstreamName: name, originalToolName: toolName };
      const context = { ...rest, signal, source: 'mcp_app' } as const;
      return await this.#deps.pool.callTool(scope, route, args, context);
    } catch (error) {
      const message = errorMessage(error);
      const code = errorCode(error);
      this.#deps.log.warn(failureLog, { name, toolName, error: message });
      return {
        content: [{ type: 'text', text: `Error: ${message}` }],
        isError: true,
        ...(code !== undefined && { _meta: { [callErrorCodeKey]: code } }),
      };
    }
  }

  #requireOffered(scope: LocalIdentityScope, name: string): PoolClient {
    const client = this.#deps.pool.get(scope, name);
    if (client && isOffered(client) && !isScoped(client)) return client;
    const message = `MCP server is not connected: ${name}`;
    throw new ConnectorServiceError('MCP_SERVER_NOT_CONNECTED', message);
  }
}

/** Returns the tools that the connector's views may see. */
export async function getVisibleToolsForApp(
  client: PoolClient,
  disabled: DisabledTools,
): Promise<Tool[]> {
  return (await getEnabledTools(client, disabled)).filter(isToolVisibleToMcpApp);
}

async function getEnabledTools(client: PoolClient, disabled: DisabledTools): Promise<Tool[]> {
  const allowed = (await client.getAllowedTools?.()) ?? client.tools;
  const switchedOff = disabled.get(client.name) ?? [];
  return allowed.filter(({ name }) => !switchedOff.includes(name));
}

/** Leaves out what only concerns the connection between us and the server. */
function buildForwardedToolDescriptor(tool: Tool): Tool {
  const { name, title, description, inputSchema, outputSchema, annotations, icons, _meta } = tool;
  const descriptor = {
    name,
    title,
    description,
    inputSchema,
    outputSchema,
    annotations,
    icons,
    _meta,
  };
  return Object.fromEntries(
    Object.entries(descriptor).filter(([, value]) => value !== undefined),
  ) as Tool;
}
