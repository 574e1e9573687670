import type { IncomingMessage, ServerResponse } from 'node:http';
import { type Reply, type Call, json, HttpError, type Route } from './call.ts';
import type { FaultInjector } from './fault-injector.ts';
import { RouteTable } from './route-table.ts';

const megabyte = 1024 * 1024;
/** Any user of this computer can post to the websites and the pages, whose forms are tiny. */
const maximumBodyBytes = { application: 64 * megabyte, website: megabyte, page: megabyte / 16 };

/** Serves users' own content on hosts where none of the routes answers. */
export interface Sites {
  owns: (url: URL) => boolean;
  serve: Route['handle'];
}

interface Options {
  faultInjector?: FaultInjector;
  sites?: Sites;
  /** Whether strangers can send requests over TLS, too. */
  isPublic?: boolean;
}

export class Router {
  readonly #routes: RouteTable;
  readonly #options: Options;

  constructor(routes: Route[], options: Options = {}) {
    this.#routes = new RouteTable(routes);
    this.#options = options;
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
    const { faultInjector, sites, isPublic } = this.#options;
    const secureSender = isPublic ? 'website' : 'application';
    const body = await readBody(request, maximumBodyBytes[isSecure ? secureSender : 'page']);
    const { route, params = {} } = this.#routes.find(method ?? '', url) ?? {};
    const call: Call = { url, params, headers, body, response, signal };
    if (sites?.owns(url)) return sites.serve(call);
    if (faultInjector && !url.pathname.startsWith('/control/')) {
      call.received = faultInjector.record(method ?? '', call);
      const fault = await faultInjector.reply(call);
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
