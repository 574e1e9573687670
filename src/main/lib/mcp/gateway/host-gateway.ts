import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isDeepStrictEqual } from 'node:util';
import type { McpHttpHandler } from '@modelcontextprotocol/server';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { type McpAdaptorStatus, readMcpAdaptorStatus } from './adaptor-status.ts';
import { closeWithTimeout } from './close-with-timeout.ts';
import { removeMcpAdaptorUrlFile, writeMcpAdaptorUrlFile } from './config-file.ts';
import { IpcEndpoint, type IpcOptions } from './ipc-endpoint.ts';
import {
  forbidden,
  isAllowedVezevireLocalRequest,
  validateLocalJsonRpcRequest,
  writeRefusal,
} from './request-checks.ts';
import { parseMcpAdaptorRequestScope } from './request-scope.ts';
import { readRequest, sendResponse } from './web-exchange.ts';

type McpHandler = Pick<McpHttpHandler, 'fetch' | 'close'>;

interface Deps {
  /** Creates the MCP handler for requests that pass the checks. It is called for the first of them. */
  createHandler: () => Promise<McpHandler>;
  /** The preferred port. If it is taken, a free one is used. */
  port: number;
  configFile: () => string;
  /** Without these options the gateway serves HTTP only. */
  ipc?: IpcOptions;
  /** Runs command-line tools for the agent's shell. */
  serveCli?: (incoming: IncomingMessage, outgoing: ServerResponse) => Promise<void>;
  /** Issues payment channel proofs. It is set while that service is enabled. */
  handleChannelProof?: (request: Request) => Promise<Response>;
  listUpstreams?: () => readonly PoolClient[];
  onStatusChange?: (status: McpAdaptorStatus) => void;
  log: CategoryLogger;
}

interface GatewayAddress {
  url: string;
  httpAuthToken: string;
}

const maxRequestBytes = 4 * 1024 * 1024;
const channelProofPath = '/channel-proof';
const cliPath = '/cli';

/** The application's one MCP server, through which every engine on this computer reaches its tools. */
export class DevizOvevMcpAdaptor {
  readonly #deps: Deps;
  readonly #ipc: IpcEndpoint | undefined;
  #address: GatewayAddress | undefined;
  #handler: Promise<McpHandler> | undefined;
  #starting: Promise<{ address: GatewayAddress; stopHttp: AsyncDispose }> | undefined;
  #reportedStatus: McpAdaptorStatus | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#ipc = deps.ipc && new IpcEndpoint(deps.ipc, deps.log);
  }

  /** Returns undefined while the gateway is not running. */
  getUrl(): string | undefined {
    return this.#address?.url;
  }

  getHttpAuthToken(): string | undefined {
    return this.#address?.httpAuthToken;
  }

  getStatus(): McpAdaptorStatus {
    const endpoints = { url: this.getUrl(), socketPath: this.#ipc?.socketPath };
    return readMcpAdaptorStatus(endpoints, this.#deps.listUpstreams?.() ?? []);
  }

  /** Reports the status, unless the change was to an upstream that it does not count. */
  notifyStatusChange(): void {
    const status = this.getStatus();
    if (isDeepStrictEqual(status, this.#reportedStatus)) return;
    this.#reportedStatus = status;
    this.#deps.onStatusChange?.(status);
  }

  notifyToolsChanged(): void {
    this.#ipc?.notifyToolsChanged();
  }

  /** Starts the gateway unless it is running or starting. After a failed start, the next call starts afresh. */
  async ensureMcpAdaptorReady(): Promise<GatewayAddress> {
    this.#starting ??= this.#start().catch((error: unknown) => {
      this.#starting = undefined;
      throw error;
    });
    return (await this.#starting).address;
  }

  /** Loads what the first request needs. A turn calls this while its engine starts. */
  prepareForRequests(): void {
    this.#getHandler().catch((error: unknown) =>
      this.#deps.log.warn('Failed to load the MCP handler', { error: errorMessage(error) }),
    );
  }

  /** Waits for a start in flight and then closes both endpoints. Does nothing if the gateway is not running. */
  async stop(): Promise<void> {
    const { configFile, log } = this.#deps;
    const started = await this.#starting?.catch((error: unknown) => {
      log.warn('Ignoring MCP adaptor start failure during stop', { error: errorMessage(error) });
    });
    if (!started || !this.#address) return;
    log.info('Stopping...');
    this.#starting = undefined;
    this.#address = undefined;
    await removeMcpAdaptorUrlFile(configFile(), log);
    await Promise.all([started.stopHttp(), this.#ipc?.stopIpcListener()]);
    log.info('Stopped');
    this.notifyStatusChange();
  }

  async #start(): Promise<{ address: GatewayAddress; stopHttp: AsyncDispose }> {
    const { port, configFile, handleChannelProof, log } = this.#deps;
    const server = createServer((incoming, outgoing) => void this.#respond(incoming, outgoing));
    // An engine reuses its connection after a pause. If this side had just closed it, the call would fail.
    server.keepAliveTimeout = 0;
    await listen(server, port);
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const token = randomBytes(32).toString('base64url');
    this.#address = { url, httpAuthToken: token };
    // Engines need only HTTP, so the gateway runs without the socket if it must.
    await this.#ipc?.startIpcListener().catch((error: unknown) => {
      log.warn('Failed to start the IPC endpoint', { error: errorMessage(error) });
    });
    const vezevireChannelProofUrl = handleChannelProof && url + channelProofPath;
    await writeMcpAdaptorUrlFile(configFile(), { url, token, vezevireChannelProofUrl }, log);
    this.notifyStatusChange();
    const stopHttp = async (): Promise<void> => {
      server.close();
      server.closeAllConnections();
      const handler = await this.#handler?.catch(() => undefined);
      this.#handler = undefined;
      if (handler) await closeWithTimeout(() => handler.close(), 'MCP handler', log);
    };
    return { address: this.#address, stopHttp };
  }

  #getHandler(): Promise<McpHandler> {
    this.#handler ??= this.#deps.createHandler().catch((error: unknown) => {
      this.#handler = undefined;
      throw error;
    });
    return this.#handler;
  }

  async #respond(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    try {
      const url = new URL(incoming.url ?? '/', 'http://127.0.0.1');
      const { serveCli } = this.#deps;
      if (serveCli && url.pathname === cliPath) return await serveCli(incoming, outgoing);
      const handleProof = url.pathname === channelProofPath && this.#deps.handleChannelProof;
      if (handleProof && !isAllowedVezevireLocalRequest(incoming)) {
        return writeRefusal(outgoing, forbidden);
      }
      if (!this.#admit(incoming, url, outgoing)) return;
      const received = await readRequest(incoming, maxRequestBytes);
      if (!received) {
        return writeRefusal(outgoing, { status: 413, code: -32000, message: 'Request too large' });
      }
      const { request, parsedBody } = received;
      const response = handleProof
        ? await handleProof(request)
        : await (await this.#getHandler()).fetch(request, { parsedBody });
      await sendResponse(response, outgoing);
    } catch (error) {
      this.#deps.log.warn('Failed to serve an MCP request', { error: errorMessage(error) });
      if (outgoing.headersSent) outgoing.destroy();
      else outgoing.writeHead(500).end();
    }
  }

  /** Returns whether the request may proceed. If not, the error response has been written. */
  #admit(incoming: IncomingMessage, url: URL, outgoing: ServerResponse): boolean {
    const isValid = validateLocalJsonRpcRequest(incoming, url, outgoing, {
      expectedToken: this.getHttpAuthToken(),
      authPolicy: 'x-api-key-only',
      browserPolicy: 'reject-browser-metadata',
    });
    if (!isValid) return false;
    try {
      parseMcpAdaptorRequestScope(url);
      return true;
    } catch (error) {
      writeRefusal(outgoing, { status: 400, code: -32600, message: errorMessage(error) });
      return false;
    }
  }
}

async function listen(server: Server, port: number): Promise<void> {
  server.listen({ host: '127.0.0.1', port });
  try {
    await once(server, 'listening');
  } catch (error) {
    // Windows reserves ranges of ports, which may change at each start of the computer.
    const isTaken = ['EADDRINUSE', 'EACCES'].includes(errorCode(error) ?? '');
    if (!isTaken || port === 0) throw error;
    await listen(server, 0);
  }
}
