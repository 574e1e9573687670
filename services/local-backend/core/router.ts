import type { IncomingMessage, ServerResponse } from 'node:http';
import { type Answer, type Call, json, Refusal, type Route } from './call.ts';
import type { FaultInjector } from './fault-injector.ts';

const megabyte = 1024 * 1024;
/** Everybody on this computer can send something to the pages; they get a click or two. */
const maximumBodyBytes = { application: 64 * megabyte, page: megabyte / 16 };

export class Router {
  readonly #routes: Map<string, Route>;
  readonly #faultInjector: FaultInjector | undefined;

  constructor(routes: Route[], faultInjector?: FaultInjector) {
    this.#routes = new Map(routes.map((route) => [`${route.method} ${route.path}`, route]));
    this.#faultInjector = faultInjector;
  }

  async handle(request: IncomingMessage, response: ServerResponse, isSecure: boolean) {
    const gone = new AbortController();
    response.once('close', () => gone.abort());
    try {
      const answer = await this.#answer(request, response, isSecure, gone.signal);
      if (answer) send(response, answer);
    } catch (error) {
      if (gone.signal.aborted) return;
      if (error instanceof Refusal) return send(response, error.answer);
      console.error(
        `Local services: ${request.method} ${request.url?.split('?')[0]} failed.`,
        error,
      );
      if (response.headersSent) response.destroy();
      else send(response, json({ error: 'server_error' }, 500));
    }
  }

  async #answer(
    request: IncomingMessage,
    response: ServerResponse,
    isSecure: boolean,
    signal: AbortSignal,
  ): Promise<Answer | undefined> {
    const { method, headers } = request;
    const url = readAddress(request, isSecure);
    const body = await readBody(request, maximumBodyBytes[isSecure ? 'application' : 'page']);
    const call: Call = { url, headers, body, response, signal };
    if (this.#faultInjector && !url.pathname.startsWith('/control/')) {
      call.received = this.#faultInjector.record(method ?? '', call);
      const fault = await this.#faultInjector.answer(call);
      if (fault) return fault;
    }
    const route = this.#routes.get(`${method} ${url.pathname}`);
    if (!route || !(isSecure || route.isPage)) return json({ error: 'not_found' }, 404);
    return route.handle(call);
  }
}

function readAddress(request: IncomingMessage, isSecure: boolean): URL {
  const scheme = isSecure ? 'https' : 'http';
  const address = `${scheme}://${request.headers.host}${request.url}`;
  if (URL.canParse(address)) return new URL(address);
  throw new Refusal('INVALID_ADDRESS', json({ error: 'invalid_request' }, 400));
}

async function readBody(request: IncomingMessage, maximumBytes: number): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request as AsyncIterable<Buffer>) {
    size += piece.length;
    if (size > maximumBytes) {
      throw new Refusal('BODY_TOO_LARGE', json({ error: 'request_too_large' }, 413));
    }
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

function send(response: ServerResponse, { status = 200, headers, body }: Answer): void {
  response.writeHead(status, headers).end(body);
}
