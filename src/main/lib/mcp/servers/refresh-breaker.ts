import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

const tripCount = 3;
const requestTimeoutCode = -32_001;
export const refreshCooldownMs = 5 * 60_000;

/** Pauses the tool refresh of a server that keeps timing out. */
export class RefreshBreaker {
  #consecutiveRefreshTimeouts = 0;
  #refreshBlockedUntil = 0;

  get isOpen(): boolean {
    return performance.now() < this.#refreshBlockedUntil;
  }

  recordSuccess(): void {
    this.#consecutiveRefreshTimeouts = 0;
  }

  /** Returns true if this failure starts the cool-down. */
  recordFailure(error: unknown): boolean {
    const isTimeout =
      (isRecord(error) && error.code === requestTimeoutCode) ||
      /timed out/i.test(errorMessage(error));
    this.#consecutiveRefreshTimeouts = isTimeout ? this.#consecutiveRefreshTimeouts + 1 : 0;
    if (this.#consecutiveRefreshTimeouts < tripCount) return false;
    this.#consecutiveRefreshTimeouts = 0;
    this.#refreshBlockedUntil = performance.now() + refreshCooldownMs;
    return true;
  }
}
