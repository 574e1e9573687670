/** Runs the work of one key in the order it was asked for; other keys are not held up. */
export class KeyedMutex<Key = string> {
  readonly #tails = new Map<Key, Promise<unknown>>();

  run<Value>(key: Key, work: () => Value | Promise<Value>): Promise<Value> {
    const before = this.#tails.get(key) ?? Promise.resolve();
    const result = before.then(work);
    // The next one starts whether this one succeeded or not.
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
