import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** The longest single wait. Timers do not follow the wall clock, so the engine recomputes at least this often. */
export const MAX_TIMER_DELAY_MS = 60_000;

interface Deps {
  assertScope: (scope: LocalIdentityScope) => void;
  onError: (error: unknown) => void;
}

/** `check` throws once the timer has been armed again or belongs to another identity. */
type Callback = (scope: LocalIdentityScope, check: () => void) => void | Promise<void>;

/** Holds one time-out that never fires for an identity other than the one it was armed for. */
export class CronIdentityTimer {
  readonly #deps: Deps;
  #scope: LocalIdentityScope | undefined;
  #generation = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  rebind(scope: LocalIdentityScope | undefined): void {
    this.cancel();
    this.#scope = undefined;
    if (!scope) return;
    this.#deps.assertScope(scope);
    this.#scope = Object.freeze({ ...scope });
  }

  cancel(): void {
    this.#generation += 1;
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  arm(delayMs: number, callback: Callback): void {
    this.cancel();
    const scope = this.#scope;
    if (!scope) return;
    const generation = this.#generation;
    const isCurrent = (): boolean => generation === this.#generation && scope === this.#scope;
    const check = (): void => {
      if (!isCurrent()) throw new CodedError('CRON_TIMER_STALE');
      this.#deps.assertScope(scope);
    };
    const fire = async (): Promise<void> => {
      try {
        check();
        await callback(scope, check);
      } catch (error) {
        if (isCurrent()) this.#deps.onError(error);
      }
    };
    this.#timer = setTimeout(() => void fire(), Math.min(Math.max(delayMs, 0), MAX_TIMER_DELAY_MS));
  }
}
