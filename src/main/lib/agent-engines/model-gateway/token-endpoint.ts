import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isSameSecret } from '#platform/system/same-secret.ts';
import { errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface ModelTokenEndpoint {
  baseUrl: string;
  authToken: string;
}

interface Deps {
  /** Returns undefined for a session that has no key, or may not have one. */
  findKey: (sessionId: string, appModeId: string | undefined) => Promise<string | undefined>;
  log: CategoryLogger;
}

/** `resources/engines/fetch-maas-token.mjs` uses the same header. */
const authHeader = 'x-engine-token-auth';
const tokenPath = '/maas/token';

/** Serves the gateway key of a session to its engine's token helper, on the loopback interface. */
export class TokenEndpointServer {
  readonly #deps: Deps;
  #started: Promise<ModelTokenEndpoint & { server: Server }> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Concurrent callers share one start. A failed start is tried again by the next call. */
  async ensureTokenEndpointServer(): Promise<ModelTokenEndpoint> {
    this.#started ??= this.#start().catch((error: unknown) => {
      this.#started = undefined;
      throw error;
    });
    const { baseUrl, authToken } = await this.#started;
    return { baseUrl, authToken };
  }

  async close(): Promise<void> {
    const started = await this.#started?.catch(() => undefined);
    this.#started = undefined;
    started?.server.close().closeAllConnections();
  }

  async #start(): Promise<ModelTokenEndpoint & { server: Server }> {
    const authToken = randomBytes(32).toString('hex');
    const server = createServer((request, reply) => void this.#answer(request, reply, authToken));
    await once(server.listen(0, '127.0.0.1').unref(), 'listening');
    const { port } = server.address() as AddressInfo;
    this.#deps.log.info('Engine MaaS token endpoint started', { transport: 'loopback-http' });
    return { server, baseUrl: `http://127.0.0.1:${port}${tokenPath}`, authToken };
  }

  async #answer(request: IncomingMessage, reply: ServerResponse, authToken: string): Promise<void> {
    const { findKey, log } = this.#deps;
    const [path, query] = (request.url ?? '').split('?');
    if (request.method !== 'GET' || path !== tokenPath) return send(reply, 404);
    const [presented = ''] = request.headersDistinct[authHeader] ?? [];
    if (!isSameSecret(authToken, presented)) {
      log.warn('Rejected unauthenticated token request');
      return send(reply, 401);
    }
    try {
      const parameters = new URLSearchParams(query);
      const appModeId = parameters.get('app_mode') ?? undefined;
      const key = await findKey(parameters.get('session_id') ?? '', appModeId);
      send(reply, key ? 200 : 503, key || 'maas key unavailable');
    } catch (error) {
      log.warn('Token request failed', { errorName: errorName(error) });
      send(reply, 503, 'maas key error');
    }
  }
}

function send(reply: ServerResponse, status: number, text = ''): void {
  const headers = { 'Content-Length': Buffer.byteLength(text), 'Cache-Control': 'no-store' };
  reply.writeHead(status, { ...headers, 'Content-Type': 'text/plain' }).end(text);
}
