/** Runs one operation at a time. A new one stops the one before it and waits until that has ended. */
export class LatestOperation {
  #current: { name: string; controller: AbortController } | undefined;
  #last: Promise<unknown> = Promise.resolve();

  get isRunning(): boolean {
    return this.#current !== undefined;
  }

  async run<Result>(name: string, work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const overtaken = this.#current;
    overtaken?.controller.abort(new Error(`${overtaken.name} superseded`));
    const operation = { name, controller: new AbortController() };
    this.#current = operation;
    const { signal } = operation.controller;
    const running = this.#last.then(() => {
      signal.throwIfAborted();
      return work(signal);
    });
    const finish = (): void => {
      if (this.#current === operation) this.#current = undefined;
    };
    this.#last = running.then(finish, finish);
    return running;
  }

  abort(reason: Error): void {
    this.#current?.controller.abort(reason);
  }
}
