import {
  type CallToolResult,
  Client,
  type ReadResourceResult,
  type Resource,
  SdkErrorCode,
  SdkHttpError,
  SSEClientTransport,
  SseError,
  StreamableHTTPClientTransport,
  type Tool,
  type Transport,
} from '@modelcontextprotocol/client';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { McpServerConfig, RemoteServerConfig } from '#shared/mcp/server-config.ts';
import { buildNkUpstreamRequestHeaders } from '../upstream/request-headers.ts';
import { classifyConnectorDiagnosticFailure, ProgramFailure } from './connector-failure.ts';
import { ProgramTransport } from './program-transport.ts';
import { readMcpToolDirectory } from './tool-directory.ts';

export interface ServerEnvironment {
  fetch: NetworkFetch;
  watchdog: OrphanWatchdog;
}

export interface ServerEvents {
  onToolsChanged: (tools: Tool[]) => void;
  /** The server has gone by itself; `reason` has its last words. */
  onLost: (reason: Error) => void;
}

/** Package runners download a server before its first start. */
const connectLimit = 60_000;
const defaultCallLimit = 5 * 60_000;
/** Of a server that is there already. */
const refreshLimit = 15_000;

/** An open connection with a server whose tools are known. */
export class ServerConnection {
  readonly tools: Tool[];
  /** Why it has ended by itself. */
  lostBy: Error | undefined;
  readonly #client: Client;
  readonly #callLimit: number;

  constructor(client: Client, tools: Tool[], callLimit = defaultCallLimit) {
    this.#client = client;
    this.tools = tools;
    this.#callLimit = callLimit;
  }

  callTool(
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<CallToolResult> {
    return this.#client.callTool(
      { name, arguments: input },
      {
        signal,
        timeout: this.#callLimit,
        // A server that reports progress is not stuck.
        onprogress: () => {},
        resetTimeoutOnProgress: true,
      },
    );
  }

  async listResources(signal: AbortSignal): Promise<Resource[]> {
    const { resources } = await this.#client.listResources({}, { signal, timeout: refreshLimit });
    return resources;
  }

  readResource(uri: string, signal: AbortSignal): Promise<ReadResourceResult> {
    return this.#client.readResource({ uri }, { signal, timeout: this.#callLimit });
  }

  /** The tools that the server has now. */
  async listTools(signal: AbortSignal): Promise<Tool[]> {
    const { tools } = await readMcpToolDirectory(this.#client, { signal, timeout: refreshLimit });
    return tools;
  }

  async close(): Promise<void> {
    this.#client.onclose = undefined;
    this.#client.onerror = undefined;
    await this.#client.close();
  }
}

/** Settles when the server has told its tools. An abort leaves nothing of it behind. */
export async function connectServer(
  config: McpServerConfig,
  environment: ServerEnvironment,
  events: ServerEvents,
  signal: AbortSignal,
): Promise<ServerConnection> {
  if (config.url === undefined) {
    const transport = new ProgramTransport(config, environment.watchdog);
    const explain = (error: unknown): Error => new ProgramFailure(transport.errorText, error);
    try {
      return await open(transport, config, { ...events, explain }, signal);
    } catch (error) {
      throw explain(error);
    }
  }
  const options = remoteOptions(config, environment.fetch);
  const url = new URL(config.url);
  if (config.type !== 'sse') {
    try {
      return await open(new StreamableHTTPClientTransport(url, options), config, events, signal);
    } catch (error) {
      if (config.type === 'http' || !isOlderServer(error)) throw error;
    }
  }
  return open(new SSEClientTransport(url, options), config, events, signal);
}

async function open(
  transport: Transport,
  { timeout }: McpServerConfig,
  events: ServerEvents & { explain?: (error: unknown) => Error },
  signal: AbortSignal,
): Promise<ServerConnection> {
  const client = new Client(
    { name: 'NuvikWork', version: getApplicationVersion() },
    {
      listChanged: {
        tools: { onChanged: (_error, tools) => tools && events.onToolsChanged(tools) },
      },
    },
  );
  try {
    const options = { timeout: connectLimit, signal };
    await untilAborted(client.connect(transport, options), signal);
    const { tools } = await readMcpToolDirectory(client, options);
    const connection = new ServerConnection(client, tools, timeout);
    const lose = (error: Error): void => {
      const reason = events.explain?.(error) ?? error;
      connection.lostBy = reason;
      // Whoever waits for an answer hears of it as well.
      void connection.close();
      events.onLost(reason);
    };
    client.onclose = () => lose(new Error('The server has closed the connection'));
    client.onerror = (error) => {
      if (isEndOfConnection(error)) lose(error);
    };
    return connection;
  } catch (error) {
    await client.close();
    throw error;
  }
}

function remoteOptions({ headers }: RemoteServerConfig, fetch: NetworkFetch) {
  return {
    requestInit: { headers },
    // Streams rest as long as there is nothing to tell; each call has a limit of its own.
    fetch: (url: string | URL, init?: RequestInit) =>
      fetch(url, {
        ...init,
        headers: buildNkUpstreamRequestHeaders({ headers: init?.headers }),
        dovriRequestTimeoutMs: 0,
        dovriBodyIdleTimeoutMs: 0,
      }),
  };
}

/** The server has been restarted and does not know us, so the call that says it has done nothing. */
export function isSessionGone(error: unknown): boolean {
  if (!(error instanceof SdkHttpError)) return false;
  return error.status === 404 || (error.status === 400 && /session/i.test(error.message));
}

function isEndOfConnection(error: Error): boolean {
  // Many servers have no stream for news, and say so in all kinds of ways.
  const isStreamMissing =
    error instanceof SdkHttpError && error.code === SdkErrorCode.ClientHttpFailedToOpenStream;
  if (isStreamMissing) return false;
  const { code, httpStatus } = classifyConnectorDiagnosticFailure(error);
  return (
    error instanceof SseError ||
    isSessionGone(error) ||
    code === 'connection_refused' ||
    httpStatus === 401
  );
}

/** How servers of before streamable HTTP answer its first request. */
function isOlderServer(error: unknown): boolean {
  return error instanceof SdkHttpError && [400, 404, 405].includes(error.status);
}
