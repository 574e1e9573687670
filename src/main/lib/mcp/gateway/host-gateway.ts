import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { McpHttpHandler } from '@modelcontextprotocol/server';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { refuseLocalRequest, type RequestRefusal } from './request-checks.ts';
import { readRequest, sendResponse } from './web-exchange.ts';

interface Parts {
  /** Answers the messages of those who were let in. */
  createHandler: () => Promise<McpHttpHandler>;
  log: CategoryLogger;
}

export interface GatewayAddress {
  url: string;
  key: string;
}

const maxRequestBytes = 4 * 1024 * 1024;

/** The one MCP server of the application, for agents on this machine. */
export class DevizOvevMcpAdaptor {
  readonly #parts: Parts;
  readonly #key = randomBytes(32).toString('base64url');
  #starting: Promise<{ address: GatewayAddress; stop: AsyncDispose }> | undefined;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** Starts it if need be. */
  async ensureReady(): Promise<GatewayAddress> {
    this.#starting ??= this.#start();
    try {
      return (await this.#starting).address;
    } catch (error) {
      this.#starting = undefined;
      throw error;
    }
  }

  async stop(): Promise<void> {
    const started = await this.#starting?.catch(() => undefined);
    this.#starting = undefined;
    await started?.stop();
  }

  async #start(): Promise<{ address: GatewayAddress; stop: AsyncDispose }> {
    const handler = await this.#parts.createHandler();
    const server = createServer((incoming, outgoing) => {
      void this.#respond(handler, incoming, outgoing);
    });
    server.listen({ host: '127.0.0.1', port: 0 });
    await once(server, 'listening');
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    this.#parts.log.info('MCP gateway started', { url });
    const stop = async (): Promise<void> => {
      server.close();
      server.closeAllConnections();
      await handler.close();
    };
    return { address: { url, key: this.#key }, stop };
  }

  async #respond(
    handler: McpHttpHandler,
    incoming: IncomingMessage,
    outgoing: ServerResponse,
  ): Promise<void> {
    const refusal = refuseLocalRequest(incoming, this.#key);
    if (refusal) {
      refuse(outgoing, refusal);
      return;
    }
    try {
      const request = await readRequest(incoming, maxRequestBytes);
      if (request) await sendResponse(await handler.fetch(request), outgoing);
      else refuse(outgoing, { status: 413, code: -32000, message: 'Request too large' });
    } catch (error) {
      this.#parts.log.warn('An MCP request failed', { error: errorMessage(error) });
      if (outgoing.headersSent) outgoing.destroy();
      else outgoing.writeHead(500).end();
    }
  }
}

function refuse(
  outgoing: ServerResponse,
  { status, code, message, headers }: RequestRefusal,
): void {
  outgoing.writeHead(status, { 'content-type': 'application/json', ...headers });
  outgoing.end(JSON.stringify({ jsonrpc: '2.0', id: null, error: { code, message } }));
}
