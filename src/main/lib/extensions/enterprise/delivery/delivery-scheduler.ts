import { backoffDelay } from '#shared/async/backoff.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DeliveryIdentity } from './delivery-executor.ts';

interface Deps {
  converge: (identity: DeliveryIdentity) => Promise<unknown>;
  log: CategoryLogger;
}

/** The checks for one identity. */
interface Session {
  identity: DeliveryIdentity;
  isChecking: boolean;
  /** Set if something has changed since the running check began. */
  mustRepeat: boolean;
  failures: number;
  timer?: NodeJS.Timeout;
}

const intervalMs = 30 * 60_000;
const firstRetryMs = 60_000;

/** Checks for the organisation's resources at once and then regularly, for one identity at a time. */
export class ConvergenceScheduler {
  readonly #deps: Deps;
  #session: Session | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  start(identity: DeliveryIdentity): void {
    this.stop();
    const session = { identity, isChecking: false, mustRepeat: false, failures: 0 };
    this.#session = session;
    void this.#check(session);
  }

  stop(): void {
    clearTimeout(this.#session?.timer);
    this.#session = undefined;
  }

  /** Checks now instead of at the next regular time. */
  runNow(): void {
    const session = this.#session;
    if (session?.isChecking) session.mustRepeat = true;
    else if (session) void this.#check(session);
  }

  async #check(session: Session): Promise<void> {
    const { converge, log } = this.#deps;
    clearTimeout(session.timer);
    session.isChecking = true;
    session.mustRepeat = false;
    let wait = intervalMs;
    try {
      await converge(session.identity);
      session.failures = 0;
    } catch (error) {
      wait = backoffDelay(session.failures, { firstMs: firstRetryMs, maxMs: intervalMs });
      session.failures += 1;
      // A check that the user has ended by signing out is no failure.
      if (this.#session === session) {
        log.warn('Failed to check the managed resources', { error: errorMessage(error) });
      }
    }
    session.isChecking = false;
    if (this.#session !== session) return;
    session.timer = setTimeout(() => void this.#check(session), session.mustRepeat ? 0 : wait);
    session.timer.unref();
  }
}
