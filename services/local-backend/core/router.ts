import type { IncomingMessage, ServerResponse } from 'node:http';
import { type Reply, type Call, json, HttpError, type Route } from './call.ts';
import type { FaultInjector } from './fault-injector.ts';
import { RouteTable } from './route-table.ts';

const megabyte = 1024 * 1024;
/** Any user of this computer can post to the pages, and their forms are tiny. */
const maximumBodyBytes = { application: 64 * megabyte, page: megabyte / 16 };

/** Serves users' own content on hosts where none of the routes answers. */
export interface Sites {
  owns: (url: URL) => boolean;
  serve: Route['handle'];
}

export class Router {
  readonly #routes: RouteTable;
  readonly #faultInjector: FaultInjector | undefined;
  readonly #sites: Sites | undefined;

  constructor(routes: Route[], faultInjector?: FaultInjector, sites?: Sites) {
    this.#sites = sites;
    this.#routes = new RouteTable(routes);
    this.#faultInjector = faultInjector;
  }

  async handle(request: IncomingMessage, response: ServerResponse, isSecure: boolean) {
    const closed = new AbortController();
    response.once('close', () => closed.abort());
    try {
      const reply = await this.#reply(request, response, isSecure, closed.signal);
      if (reply) send(response, reply);
    } catch (error) {
      if (closed.signal.aborted) return;
      if (error instanceof HttpError) return send(response, error.reply);
      console.error(
        `Local services: ${request.method} ${request.url?.split('?')[0]} failed.`,
        error,
      );
      if (response.headersSent) response.destroy();
      else send(response, json({ error: 'server_error' }, 500));
    }
  }

  async #reply(
    request: IncomingMessage,
    response: ServerResponse,
    isSecure: boolean,
    signal: AbortSignal,
  ): Promise<Reply | undefined> {
    const { method, headers } = request;
    const url = readAddress(request, isSecure);
    const body = await readBody(request, maximumBodyBytes[isSecure ? 'application' : 'page']);
    const { route, params = {} } = this.#routes.find(method ?? '', url) ?? {};
    const call: Call = { url, params, headers, body, response, signal };
    if (this.#sites?.owns(url)) return this.#sites.serve(call);
    if (this.#faultInjector && !url.pathname.startsWith('/control/')) {
      call.received = this.#faultInjector.record(method ?? '', call);
      const fault = await this.#faultInjector.reply(call);
      if (fault) return fault;
    }
    return route ? route.handle(call) : json({ error: 'not_found' }, 404);
  }
}

function readAddress(request: IncomingMessage, isSecure: boolean): URL {
  const scheme = isSecure ? 'https' : 'http';
  const address = `${scheme}://${request.headers.host}${request.url}`;
  if (URL.canParse(address)) return new URL(address);
  throw new HttpError('INVALID_ADDRESS', json({ error: 'invalid_request' }, 400));
}

export async function readBody(request: IncomingMessage, maximumBytes: number): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request as AsyncIterable<Buffer>) {
    size += piece.length;
    if (size > maximumBytes) {
      throw new HttpError('BODY_TOO_LARGE', json({ error: 'request_too_large' }, 413));
    }
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

function send(response: ServerResponse, { status = 200, headers, body }: Reply): void {
  response.writeHead(status, headers).end(body);
}
