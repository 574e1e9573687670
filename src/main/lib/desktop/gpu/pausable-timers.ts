interface Timer {
  callback: () => void;
  remainingMs: number;
  startedAt: number;
  handle: NodeJS.Timeout | undefined;
}

interface Deps<Name> {
  now: () => number;
  isPaused: (name: Name) => boolean;
  /** While this returns true, a timer that is due waits instead of running its callback. */
  isHeld: () => boolean;
}

const heldRetryMs = 1000;

/** Named one-shot timers whose time stands still while they are paused. */
export class PausableTimers<Name extends string> {
  readonly #deps: Deps<Name>;
  readonly #timers = new Map<Name, Timer>();

  constructor(deps: Deps<Name>) {
    this.#deps = deps;
  }

  has(name: Name): boolean {
    return this.#timers.has(name);
  }

  /** Starts a timer and replaces an earlier one with this name. */
  arm(name: Name, milliseconds: number, callback: () => void): void {
    this.cancel(name);
    const timer = { callback, remainingMs: milliseconds, startedAt: 0, handle: undefined };
    this.#timers.set(name, timer);
    this.syncTimer(name);
  }

  cancel(name: Name): void {
    clearTimeout(this.#timers.get(name)?.handle);
    this.#timers.delete(name);
  }

  clear(): void {
    for (const name of this.#timers.keys()) this.cancel(name);
  }

  /** Pauses or resumes all timers as their conditions say now. */
  sync(): void {
    for (const name of this.#timers.keys()) this.syncTimer(name);
  }

  syncTimer(name: Name): void {
    const { now, isPaused } = this.#deps;
    const timer = this.#timers.get(name);
    if (!timer) return;
    if (!isPaused(name)) {
      if (!timer.handle) {
        timer.startedAt = now();
        this.#schedule(name, timer, timer.remainingMs);
      }
    } else if (timer.handle) {
      clearTimeout(timer.handle);
      timer.handle = undefined;
      timer.remainingMs = Math.max(0, timer.remainingMs - (now() - timer.startedAt));
    }
  }

  #schedule(name: Name, timer: Timer, delayMs: number): void {
    timer.handle = setTimeout(() => {
      if (this.#timers.get(name) !== timer) return;
      if (this.#deps.isHeld()) {
        this.#schedule(name, timer, heldRetryMs);
        return;
      }
      this.#timers.delete(name);
      timer.callback();
    }, delayMs);
    timer.handle.unref();
  }
}
