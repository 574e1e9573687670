import { delay } from '#shared/async/abort.ts';

/** Slack allows somewhat more than 50 edits a minute in the whole workspace. */
const intervalMs = 1100;
const longestWaitMs = 2200;

/** Spreads the edits of growing replies over all conversations. */
export class LiveUpdatePacer {
  #nextAt = 0;

  /** Resolves when an edit may be sent, or with false if it is better left out, because a newer one follows. */
  async admit(signal?: AbortSignal): Promise<boolean> {
    const now = Date.now();
    const waitMs = Math.max(0, this.#nextAt - now);
    if (waitMs > longestWaitMs) return false;
    this.#nextAt = now + waitMs + intervalMs;
    if (waitMs > 0) await delay(waitMs, signal);
    return true;
  }
}
