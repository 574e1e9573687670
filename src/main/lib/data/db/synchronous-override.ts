/** Rejects a promise as the result of a callback, at compile time. */
export type Synchronous<Result> = Result extends PromiseLike<unknown> ? never : Result;

/**
 * Holds a value for the duration of a synchronous call. Unlike `AsyncLocalStorage`, the value never leaks
 * into timers or promises that listeners start during the call.
 */
export class SynchronousOverride<Value> {
  #value: Value | undefined;

  get value(): Value | undefined {
    return this.#value;
  }

  run<Result>(value: Value, work: () => Synchronous<Result>): Result {
    const previous = this.#value;
    this.#value = value;
    try {
      return work();
    } finally {
      this.#value = previous;
    }
  }
}
