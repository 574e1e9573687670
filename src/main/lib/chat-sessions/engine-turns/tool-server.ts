import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { CallToolResult, McpHttpHandler, Tool } from '@modelcontextprotocol/server';
import {
  RuntimeToolPrincipals,
  TOOL_PRINCIPAL_HEADER,
} from '#main/lib/agent-engines/runtime-host/tool-principals.ts';
import {
  forbidden,
  isAllowedVezevireLocalRequest as isFromLocalProgram,
  writeRefusal,
} from '#main/lib/mcp/gateway/request-checks.ts';
import { readRequest, sendResponse } from '#main/lib/mcp/gateway/web-exchange.ts';
import { errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { builtinServerName } from '#shared/mcp/tool-names.ts';

const maxRequestBytes = 32 * 1024 * 1024;

export interface EngineToolCall {
  name: string;
  input: Record<string, unknown>;
  /** The engine's id of the call, if it sends one. */
  toolCallId?: string;
  signal: AbortSignal;
}

/** The tools of one runtime. */
export interface ToolPrincipal {
  listTools(): Tool[];
  callTool(call: EngineToolCall): Promise<CallToolResult>;
}

/** Serves each engine process the tools of its own runtime, over MCP on the loopback interface. */
export class EngineToolServer {
  readonly principals = new RuntimeToolPrincipals<ToolPrincipal>();
  readonly #log: CategoryLogger;
  #listening: Promise<Server> | undefined;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  /** Returns the server's URL. The first call starts it. */
  async getUrl(): Promise<string> {
    this.#listening ??= this.#listen().catch((error: unknown) => {
      this.#listening = undefined;
      throw error;
    });
    const { port } = (await this.#listening).address() as AddressInfo;
    return `http://127.0.0.1:${port}/mcp`;
  }

  async close(): Promise<void> {
    const listening = this.#listening;
    this.#listening = undefined;
    this.principals.revokeAll();
    const server = await listening;
    server?.close().closeAllConnections();
  }

  async #listen(): Promise<Server> {
    const markReady = this.principals.beginStart();
    const handler = await this.#createHandler();
    const server = createServer((request, response) => {
      this.#serve(handler, request, response).catch((error: unknown) => {
        this.#log.warn('Failed to serve a tool request', { errorName: errorName(error) });
        response.destroy();
      });
    });
    // An engine reuses its connection after a pause. If this side had just closed it, the call would fail.
    server.keepAliveTimeout = 0;
    await once(server.listen(0, '127.0.0.1').unref(), 'listening');
    markReady();
    return server;
  }

  async #createHandler(): Promise<McpHttpHandler> {
    const mcp = await import('@modelcontextprotocol/server');
    return mcp.createMcpHandler(
      ({ requestInfo }) => {
        const principal = this.principals.find(
          requestInfo?.headers.get(TOOL_PRINCIPAL_HEADER) ?? '',
        );
        const info = { name: builtinServerName, version: '1.0.0' };
        const server = new mcp.Server(info, { capabilities: { tools: {} } });
        if (!principal) return server;
        server.setRequestHandler('tools/list', () => ({ tools: principal.listTools() }));
        server.setRequestHandler('tools/call', ({ params }, { mcpReq: { signal, _meta: meta } }) =>
          principal.callTool({
            name: params.name,
            input: params.arguments ?? {},
            toolCallId: typeof meta?.callId === 'string' ? meta.callId : undefined,
            signal,
          }),
        );
        return server;
      },
      // A stream stays alive while the user is being asked, and shows when the caller has gone.
      { responseMode: 'sse' },
    );
  }

  async #serve(
    handler: McpHttpHandler,
    incoming: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const principal = this.principals.find(String(incoming.headers[TOOL_PRINCIPAL_HEADER]));
    if (!principal || !isFromLocalProgram(incoming)) return writeRefusal(response, forbidden);
    if (incoming.method !== 'POST') return void response.writeHead(405, { allow: 'POST' }).end();
    const received = await readRequest(incoming, maxRequestBytes);
    if (!received) return void response.writeHead(413).end();
    const { request, parsedBody } = received;
    await sendResponse(await handler.fetch(request, { parsedBody }), response);
  }
}
