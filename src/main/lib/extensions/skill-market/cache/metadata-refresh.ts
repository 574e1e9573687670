import { SingleFlight } from '#shared/async/single-flight.ts';

/** Orders the requests of a market. A later token belongs to a later request. */
export type ReadToken = number;

/** Keeps metadata that an older request returns late from replacing newer metadata. */
export class MetadataRefresh {
  readonly #refreshes = new SingleFlight<string, void>();
  readonly #claims = new Map<string, ReadToken>();
  #lastRead = 0;
  #lastFresh = 0;

  /** Returns the token for a request that starts now. */
  captureRead(): ReadToken {
    this.#lastRead += 1;
    return this.#lastRead;
  }

  /** Claims the id for the token. Returns false if a later request has already claimed it. */
  accept(id: string, token: ReadToken): boolean {
    if (!this.canAccept(id, token)) return false;
    this.#claims.set(id, token);
    return true;
  }

  canAccept(id: string, token: ReadToken): boolean {
    return token >= (this.#claims.get(id) ?? 0);
  }

  markFresh(id: string, token: ReadToken): void {
    if (this.accept(id, token)) this.#lastFresh = Math.max(this.#lastFresh, token);
  }

  /** Returns whether no later request has recorded anything. */
  isCurrent(token: ReadToken): boolean {
    return token >= this.#lastFresh;
  }

  /** Starts the refresh unless the id already has one. A failure leaves the cache as it was. */
  refreshInBackground(id: string, refresh: () => Promise<void>): void {
    if (this.#refreshes.isRunning(id)) return;
    this.#refreshes.run(id, refresh).catch(() => {});
  }
}
