import type { Guest } from '#platform/shell/guests/api.ts';

/** Knows which guests are being closed, so that their last events are ignored. */
export class GuestClosing {
  readonly #closing = new Set<number>();

  isClosing(guest: Pick<Guest, 'id'>): boolean {
    return this.#closing.has(guest.id);
  }

  /** Closes the guest without asking its page. Throws if it stays open. */
  async close(guest: Guest | undefined): Promise<void> {
    if (guest) await this.#run(guest, () => guest.close());
  }

  /** Closes the guest if that loses nothing of the user's. */
  async closeIfIdle(guest: Guest): Promise<void> {
    await this.#run(guest, () => guest.closeIfIdle());
  }

  async #run(guest: Guest, close: () => Promise<unknown>): Promise<void> {
    if (guest.isClosed) return;
    this.#closing.add(guest.id);
    try {
      await close();
    } finally {
      this.#closing.delete(guest.id);
    }
  }
}
