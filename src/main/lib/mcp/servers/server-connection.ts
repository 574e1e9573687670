import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { setTimeout as delay } from 'node:timers/promises';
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
import { longestTimerMs } from '#shared/async/deadline.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type {
  McpServerConfig,
  ProgramServerConfig,
  RemoteServerConfig,
} from '#shared/mcp/server-config.ts';
import type { ConnectorAuthorizations } from '../oauth/connector-authorizations.ts';
import { getUpstreamRequestContext } from '../upstream/request-context.ts';
import { buildNkUpstreamRequestHeaders } from '../upstream/request-headers.ts';
import { buildProfileSignedFetch, type RequestSigning } from '../upstream/signed-fetch.ts';
import { classifyConnectorDiagnosticFailure, ProgramFailure } from './connector-failure.ts';
import type { ToolCallOptions } from './pool-client.ts';
import {
  appendAbsolutePaths,
  findNamedFiles,
  isWrittenSince,
  listArgumentDirectories,
  resolveProgramPaths,
} from './program-files.ts';
import { boundResult } from './bound-result.ts';
import { ProgramRoots } from './program-roots.ts';
import { type FindUserPath, ProgramTransport } from './program-transport.ts';
import { throttleEvents } from './throttle.ts';
import { readMcpToolDirectory } from './tool-directory.ts';

export interface ServerEnvironment {
  fetch: NetworkFetch;
  watchdog: OrphanWatchdog;
  /** Returns the directory in which a local server runs, and so where its output files land. */
  workingDirectory: (scope: LocalIdentityScope, record: ConnectorRecord) => string;
  /** Called for each file that a local server has written for a conversation. */
  noteFile?: (subChatId: string, file: string) => void;
  findUserPath?: FindUserPath;
  /** Returns the request signing of a server that the product profile provides. */
  resolveSigning?: (record: ConnectorRecord) => RequestSigning | undefined;
  /** Supplies the credentials that are not in the configurations. */
  authorizations?: Pick<
    ConnectorAuthorizations,
    'authorize' | 'clear' | 'hasToken' | 'isLoopBlocked' | 'prepare' | 'refreshOAuthTokenOnce'
  >;
}

interface ConnectRequest {
  scope: LocalIdentityScope;
  record: ConnectorRecord;
  environment: ServerEnvironment;
  signal: AbortSignal;
  onToolsChanged: () => void;
  /** Called when the connection ends unexpectedly. The owner then closes it, which rejects pending requests. */
  onLost: (reason: Error) => void;
  log: CategoryLogger;
}

/** What a connection knows about a server that runs as a child process. */
interface LocalProgram {
  workingDirectory: string;
  noteFile: ServerEnvironment['noteFile'];
  roots: ProgramRoots;
  /** Wraps an error with the program's error output. */
  explain: (error: unknown) => Error;
}

/** This is generous because package runners download a server before its first start. */
const connectTimeoutMs = 60_000;
const defaultCallTimeoutMs = 5 * 60_000;
const listTimeoutMs = 15_000;
/** How long the requests of an expired session may take to get their own responses. */
const drainTimeoutMs = 10_000;

/** An open connection to a server whose tools have been listed. */
export class ServerConnection {
  readonly tools: Tool[];
  /** The reason, if the connection has ended unexpectedly. */
  lostBy: Error | undefined;
  readonly #client: Client;
  readonly #callTimeoutMs: number;
  readonly #program: LocalProgram | undefined;
  readonly #inFlight = new Set<Promise<unknown>>();
  #isRetired = false;

  constructor(
    client: Client,
    tools: Tool[],
    callTimeoutMs = defaultCallTimeoutMs,
    program?: LocalProgram,
  ) {
    this.#client = client;
    this.tools = tools;
    this.#callTimeoutMs = Math.min(callTimeoutMs, longestTimerMs);
    this.#program = program;
  }

  async callTool(
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
    { cwd, subChatId, meta, onProgress = () => {} }: ToolCallOptions = {},
  ): Promise<CallToolResult> {
    const call = () =>
      this.#client.callTool(
        { name, arguments: input, ...(meta && { _meta: meta }) },
        // A server that reports progress is not stuck, so progress is always requested.
        {
          signal,
          timeout: this.#callTimeoutMs,
          onprogress: onProgress,
          resetTimeoutOnProgress: true,
        },
      );
    if (!this.#program) return this.#track(call());
    const { roots, workingDirectory, noteFile } = this.#program;
    const startedAt = Date.now();
    const result = await this.#track(cwd === undefined ? call() : roots.withTaskFolder(cwd, call));
    const files = findNamedFiles(result, workingDirectory);
    for (const { file } of files) {
      if (subChatId && isWrittenSince(file, startedAt)) noteFile?.(subChatId, file);
    }
    return appendAbsolutePaths(result, files);
  }

  async listResources(signal: AbortSignal): Promise<Resource[]> {
    const { resources } = await this.#track(
      this.#client.listResources({}, { signal, timeout: listTimeoutMs }),
    );
    return resources;
  }

  readResource(uri: string, signal: AbortSignal): Promise<ReadResourceResult> {
    return this.#track(
      this.#client.readResource({ uri }, { signal, timeout: this.#callTimeoutMs }),
    );
  }

  /** Lists the server's current tools. */
  async listTools(signal: AbortSignal): Promise<Tool[]> {
    const { tools } = await readMcpToolDirectory(this.#client, { signal, timeout: listTimeoutMs });
    return tools;
  }

  /** Resolves once no request is running. */
  async whenIdle(): Promise<void> {
    while (this.#inFlight.size > 0) await Promise.allSettled(this.#inFlight);
  }

  /** Lets the running requests finish before `close` ends the connection, because only one of them has failed. */
  retire(): void {
    this.#isRetired = true;
  }

  async close(): Promise<void> {
    this.#client.onclose = undefined;
    this.#client.onerror = undefined;
    if (this.#isRetired || isSessionGone(this.lostBy)) {
      // Closing rejects all requests alike, which would hide which of them the server refused and which it runs.
      const timeout = delay(drainTimeoutMs, undefined, { ref: false });
      await Promise.race([Promise.allSettled(this.#inFlight), timeout]);
    }
    await this.#client.close();
  }

  #track<Result>(request: Promise<Result>): Promise<Result> {
    this.#inFlight.add(request);
    return request.finally(() => this.#inFlight.delete(request));
  }
}

/** Connects and lists the server's tools. After a failure or an abort, no process or socket is left. */
export function connectServer(
  config: McpServerConfig,
  request: ConnectRequest,
): Promise<ServerConnection> {
  return config.url === undefined
    ? connectProgram(config, request)
    : connectRemote(config, request);
}

async function connectProgram(
  config: ProgramServerConfig,
  request: ConnectRequest,
): Promise<ServerConnection> {
  const { scope, record, environment } = request;
  const workingDirectory = environment.workingDirectory(scope, record);
  await mkdir(workingDirectory, { recursive: true, mode: 0o700 });
  const home = homedir();
  const transport = new ProgramTransport(
    resolveProgramPaths(config, { home, workingDirectory }),
    environment.watchdog,
    workingDirectory,
    environment.findUserPath,
  );
  const client = createClient(request);
  // Some servers replace the directories in their arguments with the roots, so those are roots too.
  const roots = new ProgramRoots(client, [
    workingDirectory,
    ...listArgumentDirectories(config, home),
  ]);
  const explain = (error: unknown): Error => new ProgramFailure(transport.errorText, error);
  try {
    const { noteFile } = environment;
    const program = { workingDirectory, noteFile, roots, explain };
    return await open(client, transport, config, request, program);
  } catch (error) {
    throw explain(error);
  }
}

/** Remote servers get no roots, because they must not learn local paths. */
async function connectRemote(
  config: RemoteServerConfig,
  request: ConnectRequest,
): Promise<ServerConnection> {
  const options = { requestInit: { headers: config.headers }, fetch: createUpstreamFetch(request) };
  const url = new URL(config.url);
  if (config.type !== 'sse') {
    try {
      const transport = new StreamableHTTPClientTransport(url, options);
      return await open(createClient(request), transport, config, request);
    } catch (error) {
      if (config.type === 'http' || !isOlderServer(error)) throw error;
    }
  }
  return open(createClient(request), new SSEClientTransport(url, options), config, request);
}

function createClient({ onToolsChanged }: ConnectRequest): Client {
  return new Client(
    { name: 'NuvikWork', version: getApplicationVersion() },
    { listChanged: { tools: { autoRefresh: false, onChanged: onToolsChanged } } },
  );
}

async function open(
  client: Client,
  transport: Transport,
  { timeout }: McpServerConfig,
  { record, signal, onLost, log }: ConnectRequest,
  program?: LocalProgram,
): Promise<ServerConnection> {
  try {
    const options = { timeout: connectTimeoutMs, signal };
    signal.throwIfAborted();
    await untilAborted(client.connect(transport, options), signal);
    const { onmessage } = transport;
    transport.onmessage = (message, extra) => onmessage?.(boundResult(message), extra);
    const { tools } = await readMcpToolDirectory(client, { ...options, log });
    const connection = new ServerConnection(client, tools, timeout, program);
    const lose = (error: Error): void => {
      const reason = program?.explain(error) ?? error;
      connection.lostBy = reason;
      onLost(reason);
    };
    client.onclose = () => {
      log.warn('Upstream client closed', { name: record.name });
      lose(new Error('Connection closed'));
    };
    client.onerror = (error) => {
      if (isEndOfConnection(error)) lose(error);
    };
    return connection;
  } catch (error) {
    await client.close();
    throw error;
  }
}

function createUpstreamFetch({ environment, record }: ConnectRequest) {
  const signing = environment.resolveSigning?.(record);
  const fetch = buildProfileSignedFetch({ signing, transportFetch: environment.fetch });
  return async (url: string | URL, init?: RequestInit) => {
    const response = await fetch(url, {
      ...init,
      headers: buildNkUpstreamRequestHeaders({
        ...getUpstreamRequestContext(),
        headers: init?.headers,
      }),
      // Event streams can be idle for long, and each call has its own time-out.
      dovriRequestTimeoutMs: 0,
      dovriBodyIdleTimeoutMs: 0,
    });
    return throttleEvents(response);
  };
}

/** Returns whether the server no longer knows our session. Such a request was not executed and can be retried. */
export function isSessionGone(error: unknown): boolean {
  if (!(error instanceof SdkHttpError)) return false;
  return error.status === 404 || (error.status === 400 && /session/i.test(error.message));
}

function isEndOfConnection(error: Error): boolean {
  // Many servers offer no notification stream, and they refuse it with various statuses.
  const isStreamMissing =
    error instanceof SdkHttpError && error.code === SdkErrorCode.ClientHttpFailedToOpenStream;
  if (isStreamMissing) return false;
  const { code, httpStatus } = classifyConnectorDiagnosticFailure(error, true);
  return (
    error instanceof SseError ||
    isSessionGone(error) ||
    // The client would wait for the rest of the answer.
    hasErrorCode(error.cause, 'BODY_TOO_LARGE') ||
    code === 'connection_refused' ||
    httpStatus === 401
  );
}

/** Returns whether the error is how an SSE-only server rejects a streamable HTTP request. */
function isOlderServer(error: unknown): boolean {
  return error instanceof SdkHttpError && [400, 404, 405].includes(error.status);
}
