import { classifyConnectorDiagnosticFailure } from './connector-failure.ts';

const tripCount = 3;
const coolDown = 5 * 60_000;

/** Leaves a server in peace for a while that again and again does not answer when it is asked for its tools. */
export class RefreshBreaker {
  #consecutiveRefreshTimeouts = 0;
  #refreshBlockedUntil = 0;

  get isOpen(): boolean {
    return Date.now() < this.#refreshBlockedUntil;
  }

  recordSuccess(): void {
    this.#consecutiveRefreshTimeouts = 0;
  }

  /** True when the server is left in peace from now on. */
  recordRefreshFailure(error: unknown): boolean {
    const isTimeout = classifyConnectorDiagnosticFailure(error).code === 'timeout';
    this.#consecutiveRefreshTimeouts = isTimeout ? this.#consecutiveRefreshTimeouts + 1 : 0;
    if (this.#consecutiveRefreshTimeouts < tripCount) return false;
    this.#consecutiveRefreshTimeouts = 0;
    this.#refreshBlockedUntil = Date.now() + coolDown;
    return true;
  }
}
