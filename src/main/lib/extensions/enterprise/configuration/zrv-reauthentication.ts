import { randomUUID } from 'node:crypto';

/** Remembers that the user has to sign in again to connect the vendor's internal single sign-on. */
export class ZrvReauthentication {
  #token: string | undefined;

  get isRequired(): boolean {
    return this.#token !== undefined;
  }

  /** Returns the token with which this request is completed. */
  requireZrvReauthentication(): string {
    this.#token = randomUUID();
    return this.#token;
  }

  /** Does nothing if a later request has taken the place of this one. */
  completeZrvReauthentication(token: string): void {
    if (this.#token === token) this.#token = undefined;
  }
}
