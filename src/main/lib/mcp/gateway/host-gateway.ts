import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { McpHttpHandler } from '@modelcontextprotocol/server';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { removeMcpAdaptorUrlFile, writeMcpAdaptorUrlFile } from './config-file.ts';
import { type RequestRefusal, validateLocalJsonRpcRequest } from './request-checks.ts';
import { parseMcpAdaptorRequestScope } from './request-scope.ts';
import { readRequest, sendResponse } from './web-exchange.ts';

interface Deps {
  /** Answers the messages of those who were let in. */
  createHandler: () => Promise<McpHttpHandler>;
  /** Any other one is taken when somebody has it. */
  port: number;
  /** Tells programs of the user where the gateway is, as long as it runs. */
  configFile: () => string;
  log: CategoryLogger;
}

export interface GatewayAddress {
  url: string;
  httpAuthToken: string;
}

const maxRequestBytes = 4 * 1024 * 1024;
const closeLimit = 2000;

/** The one MCP server of the application, for agents on this machine. */
export class DevizOvevMcpAdaptor {
  readonly #deps: Deps;
  readonly #httpAuthToken = randomBytes(32).toString('base64url');
  #url: string | undefined;
  #starting: Promise<{ address: GatewayAddress; stop: AsyncDispose }> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Undefined while it does not run. */
  getUrl(): string | undefined {
    return this.#url;
  }

  /** Starts it if need be. */
  async ensureMcpAdaptorReady(): Promise<GatewayAddress> {
    this.#starting ??= this.#start().catch((error: unknown) => {
      this.#starting = undefined;
      throw error;
    });
    return (await this.#starting).address;
  }

  async stop(): Promise<void> {
    const started = await this.#starting?.catch(() => undefined);
    this.#starting = undefined;
    await started?.stop();
  }

  async #start(): Promise<{ address: GatewayAddress; stop: AsyncDispose }> {
    const handler = await this.#deps.createHandler();
    const server = createServer((incoming, outgoing) => {
      void this.#respond(handler, incoming, outgoing);
    });
    await listen(server, this.#deps.port);
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const configFile = this.#deps.configFile();
    await writeMcpAdaptorUrlFile(configFile, { url, token: this.#httpAuthToken }, this.#deps.log);
    this.#url = url;
    const stop = async (): Promise<void> => {
      this.#url = undefined;
      await removeMcpAdaptorUrlFile(configFile);
      server.close();
      server.closeAllConnections();
      await this.#closeWithTimeout(() => handler.close(), 'MCP handler');
    };
    return { address: { url, httpAuthToken: this.#httpAuthToken }, stop };
  }

  /** The application does not stay open because something does not want to end. */
  async #closeWithTimeout(close: () => Promise<void>, what: string): Promise<void> {
    try {
      await withDeadline(closeLimit, close, { what });
    } catch (error) {
      // Whoever moves the user's data has to know that something may still be at work on it.
      if (businessAdmission.isBlocked()) {
        if (!(error instanceof DeadlineError)) throw error;
        throw new CodedError('SELECTIVE_MCP_CLOSE_TIMEOUT', { cause: error });
      }
      this.#deps.log.warn('Failed to close', { what, error: errorMessage(error) });
    }
  }

  async #respond(
    handler: McpHttpHandler,
    incoming: IncomingMessage,
    outgoing: ServerResponse,
  ): Promise<void> {
    const refusal =
      validateLocalJsonRpcRequest(incoming, this.#httpAuthToken) ?? findInvalidScope(incoming.url);
    if (refusal) {
      refuse(outgoing, refusal);
      return;
    }
    try {
      const request = await readRequest(incoming, maxRequestBytes);
      if (request) await sendResponse(await handler.fetch(request), outgoing);
      else refuse(outgoing, { status: 413, code: -32000, message: 'Request too large' });
    } catch (error) {
      this.#deps.log.warn('An MCP request failed', { error: errorMessage(error) });
      if (outgoing.headersSent) outgoing.destroy();
      else outgoing.writeHead(500).end();
    }
  }
}

async function listen(server: Server, port: number): Promise<void> {
  server.listen({ host: '127.0.0.1', port });
  try {
    await once(server, 'listening');
  } catch (error) {
    if (errorCode(error) !== 'EADDRINUSE') throw error;
    await listen(server, 0);
  }
}

function findInvalidScope(address = '/'): RequestRefusal | undefined {
  try {
    parseMcpAdaptorRequestScope(new URL(address, 'http://127.0.0.1'));
    return undefined;
  } catch (error) {
    return { status: 400, code: -32600, message: errorMessage(error) };
  }
}

function refuse(
  outgoing: ServerResponse,
  { status, code, message, headers }: RequestRefusal,
): void {
  outgoing.writeHead(status, { 'content-type': 'application/json', ...headers });
  outgoing.end(JSON.stringify({ jsonrpc: '2.0', id: null, error: { code, message } }));
}
