import type { Dispose } from '#shared/async/disposable.ts';
import type { TaskClock } from './types.ts';

interface Deadline {
  readonly atMs: number;
  readonly cancel: Dispose;
}

/** The times by which the steps of a task must have happened. */
export class Deadlines<Name extends string> {
  readonly #clock: TaskClock;
  readonly #onDue: (name: Name) => void;
  readonly #pending = new Map<Name, Deadline>();

  constructor(clock: TaskClock, onDue: (name: Name) => void) {
    this.#clock = clock;
    this.#onDue = onDue;
  }

  set(name: Name, atMs: number): void {
    this.clear(name);
    this.#pending.set(name, { atMs, cancel: this.#clock.schedule(atMs, () => this.#onDue(name)) });
  }

  /** Returns false if the deadline was not set, or was cleared before. */
  clear(name: Name): boolean {
    this.#pending.get(name)?.cancel();
    return this.#pending.delete(name);
  }

  /** Returns those that have passed although their timers have not fired yet. */
  listPassed(nowMs: number): Name[] {
    return [...this.#pending].filter(([, { atMs }]) => atMs <= nowMs).map(([name]) => name);
  }

  clearAll(): void {
    for (const name of this.#pending.keys()) this.clear(name);
  }
}
