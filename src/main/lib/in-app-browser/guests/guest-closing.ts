import type { Guest } from '#platform/shell/guests/api.ts';

/** Knows which guests are being closed, so that their last events are ignored. */
export class GuestClosing {
  readonly #closing = new Set<number>();

  isClosing(guest: Pick<Guest, 'id'>): boolean {
    return this.#closing.has(guest.id);
  }

  /** Closes the guest without asking its page. Throws if it stays open. */
  async close(guest: Guest | undefined): Promise<void> {
    if (!guest || guest.isClosed) return;
    this.#closing.add(guest.id);
    try {
      await guest.close();
    } finally {
      this.#closing.delete(guest.id);
    }
  }
}
