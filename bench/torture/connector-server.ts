import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

/** Access tokens expire quickly, so that many accidents meet a renewal. */
const tokenLifeSeconds = 5;

/**
 * An MCP server with one tool, which lets everybody sign in. Refresh tokens rotate; the old one works until the new
 * access token has arrived.
 */
export class ConnectorServer {
  /** The texts of the tool calls that were carried out. */
  readonly saved: string[] = [];
  signIns = 0;
  readonly #server = createServer((request, response) => {
    this.#serve(request, response).catch(() => response.destroy());
  });
  /** The refresh tokens by the access tokens that came with them. */
  readonly #issued = new Map<string, { refreshToken: string; replaces?: string; endsAt: number }>();
  readonly #refreshTokens = new Set<string>();

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/mcp`;
  }

  async start(): Promise<void> {
    this.#server.listen(0, '127.0.0.1');
    await once(this.#server, 'listening');
  }

  cut(): void {
    this.#server.closeAllConnections();
  }

  close(): void {
    this.#server.close();
    this.cut();
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = new URL(request.url ?? '', this.url);
    const send = (status: number, body?: object): void => {
      response.writeHead(status, { 'content-type': 'application/json' });
      response.end(body && JSON.stringify(body));
    };
    const body = await text(request);
    if (pathname === '/register') {
      send(201, { ...JSON.parse(body), client_id: 'application' });
    } else if (pathname === '/authorize') {
      const location = new URL(searchParams.get('redirect_uri')!);
      location.searchParams.set('state', searchParams.get('state') ?? '');
      location.searchParams.set('code', 'granted');
      response.writeHead(302, { location: location.href }).end();
    } else if (pathname === '/token') {
      const issued = this.#issue(new URLSearchParams(body).get('refresh_token') ?? undefined);
      send(issued ? 200 : 400, issued ?? { error: 'invalid_grant' });
    } else if (pathname !== '/mcp') send(404);
    else if (!this.#admits(request.headers.authorization)) send(401);
    else if (request.method !== 'POST') send(405);
    else {
      const { id, method, params } = JSON.parse(body);
      if (id === undefined) send(202);
      else send(200, { jsonrpc: '2.0', id, result: this.#answer(method, params) });
    }
  }

  #issue(refreshToken: string | undefined): object | undefined {
    if (refreshToken === undefined) this.signIns += 1;
    else if (!this.#refreshTokens.has(refreshToken)) return undefined;
    const next = randomUUID();
    const accessToken = randomUUID();
    this.#refreshTokens.add(next);
    const endsAt = Date.now() + tokenLifeSeconds * 1000;
    this.#issued.set(accessToken, { refreshToken: next, replaces: refreshToken, endsAt });
    return {
      access_token: accessToken,
      refresh_token: next,
      token_type: 'Bearer',
      expires_in: tokenLifeSeconds,
    };
  }

  #admits(authorization = ''): boolean {
    const token = this.#issued.get(authorization.replace('Bearer ', ''));
    if (token?.replaces) this.#refreshTokens.delete(token.replaces);
    return token !== undefined && token.endsAt > Date.now();
  }

  #answer(
    method: string,
    params: { arguments?: { text: string }; protocolVersion?: string },
  ): object {
    if (method === 'tools/list') {
      return { tools: [{ name: 'save', inputSchema: { type: 'object' } }] };
    }
    if (method === 'tools/call') {
      this.saved.push(params.arguments!.text);
      return { content: [{ type: 'text', text: 'Saved' }] };
    }
    const { protocolVersion } = params;
    return {
      protocolVersion,
      capabilities: { tools: {} },
      serverInfo: { name: 'notes', version: '1' },
    };
  }
}
