import { randomUUID } from 'node:crypto';
import { type Reply, type Call, json, HttpError, type Route } from '../core/call.ts';
import type { Accounts } from './accounts.ts';
import {
  type AuthorizationCodes,
  type AuthorizationRequest,
  readAuthorizationRequest,
} from './authorization-codes.ts';
import { ExpiringMap } from './expiring-map.ts';
import type { Identity } from './identities.ts';

/** The workplace messenger, which knows who scanned a QR code. */
export interface Messenger {
  clientId: string;
  /** Returns the id of the identity that the code stands for, or undefined if the code is invalid. */
  redeemAuthCode(authCode: string): Promise<string | undefined>;
}

interface QrSignInDeps {
  accounts: Accounts;
  codes: AuthorizationCodes;
  messenger?: Messenger;
}

interface Session {
  request: AuthorizationRequest;
  state: string;
  identity?: Identity;
}

const sessionLifetimeMs = 15 * 60_000;
const continuationPath = '/oauth/signin';

/** Authorises a sign-in by a QR code scan. It responds with 501 unless a messenger is connected. */
export class QrSignIn {
  readonly #deps: QrSignInDeps;
  readonly #sessions = new ExpiringMap<Session>(sessionLifetimeMs);

  constructor(deps: QrSignInDeps) {
    this.#deps = deps;
  }

  get routes(): Route[] {
    return [
      { method: 'POST', path: continuationPath, handle: (call) => this.#open(call) },
      { method: 'GET', path: '/auth/oauth/tamblo/callback', handle: (call) => this.#scan(call) },
      { method: 'GET', path: continuationPath, handle: (call) => this.#continue(call) },
    ];
  }

  #open({ url }: Call): Reply {
    const { clientId } = this.#requireMessenger();
    const request = readAuthorizationRequest(url.searchParams);
    if (!request) return json({ error: 'invalid_request' }, 400);
    const [id, state] = [randomUUID(), randomUUID()];
    this.#sessions.set(id, { request, state });
    const cookie = `login_session=${id}; Secure; HttpOnly`;
    return json({ client_id: clientId, state }, 200, { 'set-cookie': cookie });
  }

  async #scan(call: Call): Promise<Reply> {
    const query = call.url.searchParams;
    const session = this.#sessions.get(sessionIdOf(call));
    if (session?.state !== query.get('state')) return json({ error: 'invalid_request' }, 400);
    const id = await this.#requireMessenger().redeemAuthCode(query.get('authCode') ?? '');
    session.identity = this.#deps.accounts.findOffered(id);
    return session.identity ? json({}) : json({ error: 'invalid_grant' }, 401);
  }

  #continue(call: Call): Reply {
    const session = this.#sessions.take(sessionIdOf(call));
    if (!session) return json({ error: 'invalid_request' }, 400);
    return json({ redirect_to: this.#deps.codes.authorize(session.request, session.identity) });
  }

  #requireMessenger(): Messenger {
    if (this.#deps.messenger) return this.#deps.messenger;
    throw new HttpError('NO_MESSENGER', json({ error: 'messenger_not_connected' }, 501));
  }
}

function sessionIdOf({ headers }: Call): string {
  return /(?:^|;\s*)login_session=([^;]+)/.exec(headers.cookie ?? '')?.[1] ?? '';
}
