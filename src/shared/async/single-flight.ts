/** Lets concurrent callers with the same key share one run of the work. */
export class SingleFlight<Key, Value> {
  readonly #running = new Map<Key, Promise<Value>>();

  run(key: Key, work: () => Promise<Value>): Promise<Value> {
    const running = this.#running.get(key);
    if (running) return running;
    const started = (async () => work())().finally(() => this.#running.delete(key));
    this.#running.set(key, started);
    return started;
  }

  /** Resolves when all work that is running now has ended, whatever its outcome. */
  async whenIdle(): Promise<void> {
    await Promise.allSettled(this.#running.values());
  }

  isRunning(key: Key): boolean {
    return this.#running.has(key);
  }
}
