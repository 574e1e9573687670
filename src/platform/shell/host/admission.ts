import { randomBytes } from 'node:crypto';

/** Returns a random secret that is safe in URLs and headers: letters, digits, "-" and "_". */
export function newSecret(): string {
  return randomBytes(24).toString('base64url');
}

/**
 * Authenticates the documents of windows. A single-use ticket in the URL fragment is exchanged for the window's
 * token, which the tab keeps for reloads.
 */
export class Admission<Window> {
  readonly #tickets = new Map<string, { window: Window; expires: number }>();
  readonly #tokens = new Map<string, Window>();

  issueTicket(window: Window, lifetime: number): string {
    for (const [ticket, { expires }] of this.#tickets) {
      if (expires <= Date.now()) this.#tickets.delete(ticket);
    }
    const ticket = newSecret();
    this.#tickets.set(ticket, { window, expires: Date.now() + lifetime });
    return ticket;
  }

  /** Returns the window and its token, or undefined for a used, expired or unknown ticket. */
  redeemTicket(ticket: string): { window: Window; token: string } | undefined {
    const found = this.#tickets.get(ticket);
    this.#tickets.delete(ticket);
    if (!found || found.expires <= Date.now()) return undefined;
    const token = newSecret();
    this.#tokens.set(token, found.window);
    return { window: found.window, token };
  }

  findWindow(token: string): Window | undefined {
    return this.#tokens.get(token);
  }

  /** Revokes all tickets and tokens of the window. */
  forget(window: Window): void {
    for (const [ticket, entry] of this.#tickets) {
      if (entry.window === window) this.#tickets.delete(ticket);
    }
    for (const [token, owner] of this.#tokens) {
      if (owner === window) this.#tokens.delete(token);
    }
  }
}
