import { backoffDelay } from '#shared/async/backoff.ts';
import { runOutsideUpstreamRequestContext } from '../upstream/request-context.ts';

const maxDelayMs = 60_000;

/** Schedules reconnection attempts with exponential back-off. It does not keep the process alive. */
export class RecoveryTimer {
  #recoveryAttempt = 0;
  #connectedAt: number | undefined;
  #timer: NodeJS.Timeout | undefined;

  recordConnected(): void {
    this.#connectedAt = Date.now();
  }

  schedule(recover: () => void): void {
    // Only a lasting connection resets the back-off, so a server that crashes at once is not restarted in a loop.
    if (Date.now() - (this.#connectedAt ?? Infinity) > maxDelayMs) this.#recoveryAttempt = 0;
    this.#connectedAt = undefined;
    const delayMs = backoffDelay(this.#recoveryAttempt++, { firstMs: 1000, maxMs: maxDelayMs });
    this.cancel();
    this.#timer = runOutsideUpstreamRequestContext(() => setTimeout(recover, delayMs).unref());
  }

  cancel(): void {
    clearTimeout(this.#timer);
  }
}
