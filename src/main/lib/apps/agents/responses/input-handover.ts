interface Task {
  readonly controller: AbortController;
  readonly promise: Promise<void>;
}

/** Hands inputs over to responses in the background, each of them by one task at a time. */
export class InputHandover {
  readonly #tasks = new Map<string, Task>();
  readonly #onError: (error: unknown) => void;

  constructor(onError: (error: unknown) => void) {
    this.#onError = onError;
  }

  /** Starts the task of an input in place of an earlier one. The signal fires when it is replaced or cancelled. */
  start(inputId: string, work: (signal: AbortSignal) => Promise<void>): void {
    this.cancel(inputId);
    const controller = new AbortController();
    const { signal } = controller;
    const promise = Promise.resolve()
      .then(() => (signal.aborted ? undefined : work(signal)))
      .catch(this.#onError)
      .finally(() => {
        if (this.#tasks.get(inputId)?.controller === controller) this.#tasks.delete(inputId);
      });
    this.#tasks.set(inputId, { controller, promise });
  }

  cancel(inputId: string): void {
    this.#tasks.get(inputId)?.controller.abort();
  }

  cancelAll(): void {
    for (const { controller } of this.#tasks.values()) controller.abort();
  }

  /** Resolves once an input is handed over or has failed. */
  async settle(inputId: string): Promise<void> {
    await this.#tasks.get(inputId)?.promise;
  }

  async settleAll(): Promise<void> {
    await Promise.all(Array.from(this.#tasks.values(), ({ promise }) => promise));
  }
}
