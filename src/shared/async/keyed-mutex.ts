/**
 * Runs work for the same key one at a time, in the order of the calls. Different keys do not block each other.
 */
export class KeyedMutex<Key = string> {
  readonly #tails = new Map<Key, Promise<unknown>>();

  run<Value>(key: Key, work: () => Value | Promise<Value>): Promise<Value> {
    const before = this.#tails.get(key) ?? Promise.resolve();
    const result = before.then(work);
    // The next task starts whether or not this one succeeded.
    const tail: Promise<void> = result.then(
      () => this.#release(key, tail),
      () => this.#release(key, tail),
    );
    this.#tails.set(key, tail);
    return result;
  }

  isBusy(key: Key): boolean {
    return this.#tails.has(key);
  }

  #release(key: Key, tail: Promise<unknown>): void {
    if (this.#tails.get(key) === tail) this.#tails.delete(key);
  }
}
