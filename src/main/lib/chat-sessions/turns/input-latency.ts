const maxEntries = 500;

/** Remembers when inputs were received, so that their time in the queue can be logged. */
export class TurnInputLatencyTracker {
  readonly #receivedAt = new Map<string, number>();

  noteReceived(inputId: string): void {
    if (!this.#receivedAt.has(inputId)) this.#receivedAt.set(inputId, Date.now());
    const [oldest = ''] = this.#receivedAt.keys();
    if (this.#receivedAt.size > maxEntries) this.#receivedAt.delete(oldest);
  }

  /** Returns how long the input waited before its dispatch, and forgets the input. */
  noteDispatched(inputId: string): number | undefined {
    const receivedAt = this.#receivedAt.get(inputId);
    this.#receivedAt.delete(inputId);
    return receivedAt === undefined ? undefined : Date.now() - receivedAt;
  }
}
