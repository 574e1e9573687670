import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { createEmulator } from 'emulate';
import { isRecord, parseJson } from '#shared/json.ts';

export interface ReceivedRequest {
  method: string;
  /** The path without its query. */
  path: string;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  content: Buffer;
  /** The JSON of the body, or an empty object. */
  body: Record<string, unknown>;
}

interface Answer {
  status?: number;
  headers?: Record<string, string>;
  /** Bytes are sent as they are, everything else as JSON. */
  body?: unknown;
}

export type Answerer = (request: ReceivedRequest) => Answer | Promise<Answer>;

export const standInAccount = 'ann@example.com';

const emulatorToken = 'stand-in';

/**
 * Stands in for Google on this machine. A published emulator serves Gmail, Calendar and Drive but accepts any token,
 * so the sign-in and its refusals are here. `answer` adds or replaces a path.
 */
export class GoogleStandIn {
  readonly origin: string;
  /** What arrived, apart from the sign-in. */
  readonly requests: ReceivedRequest[] = [];
  refreshes = 0;
  isGrantRevoked = false;
  readonly #emulatorOrigin: string;
  readonly #close: () => Promise<void>;
  readonly #answers = new Map<string, Answerer>();
  readonly #tokens = new Set<string>();
  readonly #challenges = new Map<string, string>();
  #heldRefresh: Promise<void> | undefined;

  private constructor(origin: string, emulatorOrigin: string, close: () => Promise<void>) {
    this.origin = origin;
    this.#emulatorOrigin = emulatorOrigin;
    this.#close = close;
  }

  static async start(seed: object = {}): Promise<GoogleStandIn> {
    const emulator = await createEmulator({
      service: 'google',
      port: 0,
      seed: {
        tokens: { [emulatorToken]: { login: standInAccount, scopes: [] } },
        google: { users: [{ email: standInAccount, name: 'Ann' }], ...seed },
      },
    });
    let standIn: GoogleStandIn | undefined;
    const server = createServer((incoming, outgoing) => {
      standIn!.#serve(incoming, outgoing).catch(() => outgoing.destroy());
    });
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    const { port } = server.address() as AddressInfo;
    standIn = new GoogleStandIn(`http://127.0.0.1:${port}`, emulator.url, async () => {
      server.close().closeAllConnections();
      await emulator.close();
    });
    return standIn;
  }

  close(): Promise<void> {
    return this.#close();
  }

  /** Answers the requests for one method and path, such as "GET /drive/v3/about". */
  answer(route: string, answerer: Answerer): void {
    this.#answers.set(route, answerer);
  }

  /** Keeps refreshes waiting until the returned promise is resolved. */
  holdRefresh(): { resolve: () => void } {
    let resolve = (): void => {};
    this.#heldRefresh = new Promise<void>((release) => (resolve = release));
    return { resolve };
  }

  issueToken(): string {
    const token = `token-${randomUUID()}`;
    this.#tokens.add(token);
    return token;
  }

  /** Makes Google refuse every token that it has issued. */
  expireTokens(): void {
    this.#tokens.clear();
  }

  /** Returns the requests for a method and path. */
  received(route: string): ReceivedRequest[] {
    return this.requests.filter(({ method, path }) => `${method} ${path}` === route);
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const { pathname: path, searchParams: query } = new URL(incoming.url ?? '', this.origin);
    const content = await buffer(incoming);
    const json = parseJson(content.toString());
    const body = isRecord(json) ? json : {};
    const { method = 'GET', headers } = incoming;
    const request = { method, path, query, headers, content, body };
    const answer = await this.#respond(request);
    const bytes =
      answer.body instanceof Uint8Array ? answer.body : JSON.stringify(answer.body ?? {});
    const status = answer.status ?? 200;
    outgoing.writeHead(status, { 'content-type': 'application/json', ...answer.headers });
    outgoing.end(status === 204 ? undefined : bytes);
  }

  async #respond(request: ReceivedRequest): Promise<Answer> {
    const { method, path, query, headers, content } = request;
    if (path === '/o/oauth2/v2/auth') return this.#authorize(query);
    if (path === '/token') return this.#issue(new URLSearchParams(content.toString()));
    this.requests.push(request);
    const token = headers.authorization?.replace('Bearer ', '') ?? '';
    if (!this.#tokens.has(token)) {
      return { status: 401, body: { error: { code: 401, message: 'Invalid Credentials' } } };
    }
    const answerer = this.#answers.get(`${method} ${path}`);
    if (answerer) return answerer(request);
    // The emulator knows no access rights. Nobody else reads the user's calendar.
    const ownCalendar = '/calendar/v3/calendars/primary';
    if (path === ownCalendar) return { body: { id: standInAccount } };
    if (path === `${ownCalendar}/acl`) {
      return { body: { items: [{ role: 'owner', scope: { value: standInAccount } }] } };
    }
    if (path === '/oauth2/v3/userinfo') return { body: { sub: '1', email: standInAccount } };
    return this.#askEmulator(request);
  }

  async #askEmulator({ method, path, query, headers, content }: ReceivedRequest): Promise<Answer> {
    const response = await fetch(`${this.#emulatorOrigin}${path}?${query}`, {
      method,
      headers: {
        authorization: `Bearer ${emulatorToken}`,
        'content-type': headers['content-type'] ?? 'application/json',
      },
      body: method === 'GET' ? undefined : new Uint8Array(content),
    });
    return { status: response.status, body: new Uint8Array(await response.arrayBuffer()) };
  }

  /** Agrees at once, as a user would who clicks "Allow". */
  #authorize(query: URLSearchParams): Answer {
    const code = randomUUID();
    this.#challenges.set(code, query.get('code_challenge') ?? '');
    const target = new URL(query.get('redirect_uri') ?? '');
    target.search = new URLSearchParams({ code, state: query.get('state') ?? '' }).toString();
    return { status: 302, headers: { location: target.href } };
  }

  async #issue(form: URLSearchParams): Promise<Answer> {
    const tokens = { access_token: this.issueToken(), expires_in: 3600, scope: 'openid' };
    if (form.get('grant_type') === 'refresh_token') {
      this.refreshes++;
      await this.#heldRefresh;
      return this.isGrantRevoked ? refusal : { body: tokens };
    }
    const digest = createHash('sha256').update(form.get('code_verifier') ?? '');
    const code = form.get('code') ?? '';
    const isValid = this.#challenges.get(code) === digest.digest('base64url');
    this.#challenges.delete(code);
    return isValid ? { body: { ...tokens, refresh_token: 'refresh-1' } } : refusal;
  }
}

const refusal = {
  status: 400,
  body: { error: 'invalid_grant', error_description: 'Token has been expired or revoked.' },
};
