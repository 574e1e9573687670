import { randomBytes } from 'node:crypto';
import type { Call, Reply } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';

const ticketParameter = 'sso_ticket';
const cookieName = 'business_session';
const ticketLifetimeMs = 60_000;
const sessionSeconds = 12 * 60 * 60;

interface Ticket {
  identityId: string;
  expiresAt: number;
}

/** Signs users in to the business pages: a ticket opens one session on one site, and works once. */
export class SiteSignIn {
  readonly #accounts: Accounts;
  readonly #tickets = new Map<string, Ticket>();

  constructor(accounts: Accounts) {
    this.#accounts = accounts;
  }

  issueTicket({ id }: Identity): { ticket: string; expiresInSeconds: number } {
    const now = Date.now();
    for (const [old, { expiresAt }] of this.#tickets) {
      if (expiresAt <= now) this.#tickets.delete(old);
    }
    const ticket = randomBytes(24).toString('base64url');
    this.#tickets.set(ticket, { identityId: id, expiresAt: now + ticketLifetimeMs });
    return { ticket, expiresInSeconds: ticketLifetimeMs / 1000 };
  }

  /** Returns the URL with a new ticket. */
  addTicket(url: string, identity: Identity): string {
    const target = new URL(url);
    target.searchParams.set(ticketParameter, this.issueTicket(identity).ticket);
    return target.href;
  }

  /** Exchanges the ticket of a page's address for a session. Returns undefined if the address has none. */
  redeem({ url }: Call): Reply | undefined {
    const ticket = url.searchParams.get(ticketParameter);
    if (ticket === null) return undefined;
    const found = this.#tickets.get(ticket);
    this.#tickets.delete(ticket);
    const location = new URL(url);
    location.searchParams.delete(ticketParameter);
    const headers = {
      location: `${location.pathname}${location.search}`,
      'cache-control': 'no-store',
    };
    if (!found || found.expiresAt <= Date.now()) return { status: 303, headers };
    const session = this.#accounts.signer.sign({
      aud: url.hostname,
      identity: found.identityId,
      exp: Date.now() + sessionSeconds * 1000,
    });
    const cookie = `${cookieName}=${session}; Path=/; Max-Age=${sessionSeconds}; Secure; HttpOnly; SameSite=Lax`;
    return { status: 303, headers: { ...headers, 'set-cookie': cookie } };
  }

  /** Returns who is signed in to the site. */
  findIdentity({ url, headers }: Call): Identity | undefined {
    const cookies = (headers.cookie ?? '').split('; ');
    const session = cookies.find((cookie) => cookie.startsWith(`${cookieName}=`));
    const claims = this.#accounts.signer.read(session?.slice(cookieName.length + 1) ?? '') as
      | { aud?: unknown; identity?: unknown; exp?: unknown }
      | undefined;
    if (claims?.aud !== url.hostname || !(Number(claims.exp) > Date.now())) return undefined;
    return this.#accounts.identities.find(({ id }) => id === claims.identity);
  }
}
