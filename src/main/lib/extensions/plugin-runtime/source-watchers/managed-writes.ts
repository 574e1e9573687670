import { AsyncLocalStorage } from 'node:async_hooks';

interface Steps {
  /** Stops watching. If it throws, the operation does not run. */
  begin: () => void;
  /** Resolves when nothing reads the sources any more. */
  whenIdle: () => Promise<unknown>;
  end: () => void;
}

/** Runs the application's own writes into the sources one at a time. A write inside another runs as part of it. */
export class ManagedWrites {
  readonly #inside = new AsyncLocalStorage<true>();
  #current: Promise<void> | undefined;

  get current(): Promise<void> | undefined {
    return this.#current;
  }

  async run<Result>(
    operation: () => Promise<Result>,
    { begin, whenIdle, end }: Steps,
  ): Promise<Result> {
    if (this.#inside.getStore()) return operation();
    // Another writer may start between the end of one and this check.
    while (this.#current) await this.#current;
    let resolve = (): void => {};
    this.#current = new Promise((settle) => {
      resolve = settle;
    });
    const finish = (): void => {
      this.#current = undefined;
      resolve();
    };
    try {
      begin();
    } catch (error) {
      finish();
      throw error;
    }
    try {
      await whenIdle();
      return await this.#inside.run(true, operation);
    } finally {
      finish();
      end();
    }
  }
}
