/** Runs one task at a time. Of the tasks that arrive meanwhile, only the latest runs next. */
export class LatestWinsRunner {
  #next: (() => Promise<unknown>) | undefined;
  #loop: Promise<void> | undefined;
  #isDisposed = false;

  /** Resolves when no task is left. If a task fails, it rejects and the waiting task is dropped. */
  run(task: () => Promise<unknown>): Promise<void> {
    if (this.#isDisposed) return Promise.resolve();
    this.#next = task;
    this.#loop ??= this.#drain();
    return this.#loop;
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#next = undefined;
  }

  async #drain(): Promise<void> {
    try {
      for (let task = this.#next; task; task = this.#next) {
        this.#next = undefined;
        // The wrapper turns a synchronous throw into a rejection, which arrives after `#loop` has been set.
        await (async () => task())();
      }
    } finally {
      this.#next = undefined;
      this.#loop = undefined;
    }
  }
}
