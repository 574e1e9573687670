import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { GraphStandIn, type GraphSeed } from './graph-stand-in.ts';

export interface ReceivedRequest {
  method: string;
  /** The path without its query. */
  path: string;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  content: Buffer;
}

export interface Answer {
  status?: number;
  headers?: Record<string, string>;
  /** Bytes and texts are sent as they are, everything else as JSON. */
  body?: unknown;
}

export type Answerer = (request: ReceivedRequest) => Answer | undefined;

export const standInAccount = 'li.wei@contoso.example';

const tenantId = '11111111-2222-3333-4444-555555555555';
const userId = '99999999-2222-3333-4444-555555555555';

/**
 * Stands in for Microsoft's login authority and for Microsoft Graph on this machine. It checks codes, challenges and
 * tokens, and rotates refresh tokens.
 */
export class MicrosoftStandIn {
  readonly origin: string;
  readonly graph: GraphStandIn;
  readonly requests: ReceivedRequest[] = [];
  refreshes = 0;
  isGrantRevoked = false;
  tokenLifetimeSeconds = 3600;
  /** Answers before anything else, or returns undefined. Cuts the connection if it throws. */
  intercept: Answerer = () => undefined;
  readonly #close: () => void;
  readonly #accessTokens = new Set<string>();
  readonly #refreshTokens = new Set<string>();
  readonly #codes = new Map<string, { challenge: string; redirectUri: string; scope: string }>();

  private constructor(origin: string, seed: GraphSeed, close: () => void) {
    this.origin = origin;
    this.graph = new GraphStandIn(seed);
    this.#close = close;
  }

  static async start(seed: GraphSeed = {}): Promise<MicrosoftStandIn> {
    let standIn: MicrosoftStandIn | undefined;
    const server = createServer((incoming, outgoing) => {
      standIn!.#serve(incoming, outgoing).catch(() => outgoing.destroy());
    });
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    const { port } = server.address() as AddressInfo;
    const close = (): void => server.close().closeAllConnections();
    standIn = new MicrosoftStandIn(`http://127.0.0.1:${port}`, seed, close);
    return standIn;
  }

  close(): void {
    this.#close();
  }

  /** Makes Microsoft Graph refuse every access token that was issued. */
  expireTokens(): void {
    this.#accessTokens.clear();
  }

  /** Signs in, and returns what arrives at the redirect address. Opening the address does the same. */
  authorize(authUrl: string): { code: string; state: string } {
    return this.#createCode(new URL(authUrl).searchParams);
  }

  /** The user agrees at once. */
  #redirect({ query }: ReceivedRequest): Answer {
    const target = new URL(query.get('redirect_uri') ?? '');
    target.search = new URLSearchParams(this.#createCode(query)).toString();
    return { status: 302, headers: { Location: target.href } };
  }

  #createCode(query: URLSearchParams): { code: string; state: string } {
    const code = randomUUID();
    this.#codes.set(code, {
      challenge: query.get('code_challenge') ?? '',
      redirectUri: query.get('redirect_uri') ?? '',
      scope: query.get('scope') ?? '',
    });
    return { code, state: query.get('state') ?? '' };
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const { pathname, searchParams: query } = new URL(incoming.url ?? '', this.origin);
    const request: ReceivedRequest = {
      method: incoming.method ?? 'GET',
      path: decodeURIComponent(pathname),
      query,
      headers: incoming.headers,
      content: await buffer(incoming),
    };
    this.requests.push(request);
    const { status = 200, headers, body } = this.#answer(request);
    const isRaw = typeof body === 'string' || body instanceof Uint8Array;
    outgoing.writeHead(status, { 'Content-Type': 'application/json', ...headers });
    outgoing.end(isRaw || body === undefined ? body : JSON.stringify(body));
  }

  #answer(request: ReceivedRequest): Answer {
    const intercepted = this.intercept(request);
    if (intercepted) return intercepted;
    const { path, headers } = request;
    if (path.endsWith('/openid-configuration')) return { body: describeAuthority() };
    if (path.endsWith('/oauth2/v2.0/authorize')) return this.#redirect(request);
    if (path.endsWith('/oauth2/v2.0/token')) return this.#issue(request);
    // Addresses of uploads and downloads hold their own permission.
    const isOpen = path.startsWith('/transfer/');
    const token = headers.authorization?.replace('Bearer ', '');
    if (isOpen ? token !== undefined : !this.#accessTokens.has(token ?? '')) {
      return { status: 401, body: { error: { code: 'InvalidAuthenticationToken' } } };
    }
    return this.graph.answer(request);
  }

  #issue({ content }: ReceivedRequest): Answer {
    const form = new URLSearchParams(content.toString());
    const refreshToken = form.get('refresh_token') ?? '';
    const code = this.#codes.get(form.get('code') ?? '');
    if (form.get('grant_type') === 'refresh_token') {
      this.refreshes++;
      if (this.isGrantRevoked || !this.#refreshTokens.delete(refreshToken)) {
        return refuse('AADSTS50173: The provided grant has expired due to it being revoked');
      }
    } else {
      const verifier = form.get('code_verifier') ?? '';
      const challenge = createHash('sha256').update(verifier).digest('base64url');
      if (code?.challenge !== challenge || code.redirectUri !== form.get('redirect_uri')) {
        return refuse('AADSTS501481: The code verifier does not match');
      }
      this.#codes.delete(form.get('code') ?? '');
    }
    const accessToken = `access-${randomUUID()}`;
    const nextRefreshToken = `refresh-${randomUUID()}`;
    this.#accessTokens.add(accessToken);
    this.#refreshTokens.add(nextRefreshToken);
    return {
      body: {
        token_type: 'Bearer',
        scope: form.get('scope'),
        expires_in: this.tokenLifetimeSeconds,
        access_token: accessToken,
        refresh_token: nextRefreshToken,
        id_token: createIdToken(form.get('client_id') ?? ''),
        client_info: encode({ uid: userId, utid: tenantId }),
      },
    };
  }
}

function refuse(description: string): Answer {
  return { status: 400, body: { error: 'invalid_grant', error_description: description } };
}

function describeAuthority(): object {
  const base = `https://login.microsoftonline.com/${tenantId}`;
  return {
    authorization_endpoint: `${base}/oauth2/v2.0/authorize`,
    token_endpoint: `${base}/oauth2/v2.0/token`,
    issuer: `${base}/v2.0`,
    jwks_uri: `${base}/discovery/v2.0/keys`,
  };
}

function createIdToken(clientId: string): string {
  const now = Math.floor(Date.now() / 1000);
  const claims = {
    aud: clientId,
    iss: `https://login.microsoftonline.com/${tenantId}/v2.0`,
    iat: now,
    exp: now + 3600,
    name: '李伟',
    preferred_username: standInAccount,
    oid: userId,
    sub: userId,
    tid: tenantId,
    ver: '2.0',
  };
  return `${encode({ alg: 'none', typ: 'JWT' })}.${encode(claims)}.`;
}

function encode(value: object): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url');
}
