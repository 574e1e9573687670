import type { Dispose } from '../async/disposable.ts';

export interface TaskAbortSignal {
  readonly aborted: boolean;
  /** Calls back once, in a microtask, even if the task has been aborted already. */
  onAbort(callback: () => unknown): Dispose;
}

/** Aborts a recognition task. Unlike with an `AbortController`, no callback runs within the call that aborts. */
export class TaskAbortController {
  readonly signal: TaskAbortSignal;
  readonly #registrations = new Set<{ callback: () => unknown }>();
  #isAborted = false;

  constructor() {
    const isAborted = (): boolean => this.#isAborted;
    this.signal = Object.freeze({
      get aborted(): boolean {
        return isAborted();
      },
      onAbort: (callback: () => unknown): Dispose => {
        const registration = { callback: () => callback() };
        this.#registrations.add(registration);
        if (this.#isAborted) this.#schedule(registration);
        return () => void this.#registrations.delete(registration);
      },
    });
  }

  abort(): void {
    if (this.#isAborted) return;
    this.#isAborted = true;
    for (const registration of this.#registrations) this.#schedule(registration);
  }

  #schedule(registration: { callback: () => unknown }): void {
    queueMicrotask(() => {
      if (!this.#registrations.delete(registration)) return;
      // Whoever is told of the end must not keep the others from learning it.
      void (async () => registration.callback())().catch(() => {});
    });
  }
}
