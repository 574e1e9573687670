/** Releases a resource. Calling it again does nothing. */
export type Dispose = () => void;
export type AsyncDispose = () => void | Promise<void>;

/** Runs every disposal in order, even if one of them fails, and throws the failures at the end. */
export function disposeAll(disposals: Iterable<Dispose>): void {
  const failures: unknown[] = [];
  for (const dispose of disposals) {
    try {
      dispose();
    } catch (error) {
      failures.push(error);
    }
  }
  throwFailures(failures);
}

/** Collects disposals and runs each once, in reverse order, even if one of them fails. */
export class DisposableStore {
  readonly #entries: AsyncDispose[] = [];
  #disposed = false;

  /** Adds a disposal. If the store is already disposed, it runs immediately. */
  add<Entry extends AsyncDispose>(dispose: Entry): Entry {
    if (this.#disposed) void dispose();
    else this.#entries.push(dispose);
    return dispose;
  }

  async dispose(): Promise<void> {
    this.#disposed = true;
    const failures: unknown[] = [];
    for (const dispose of this.#entries.splice(0).toReversed()) {
      try {
        await dispose();
      } catch (error) {
        failures.push(error);
      }
    }
    throwFailures(failures);
  }
}

function throwFailures(failures: unknown[]): void {
  if (failures.length > 0) throw new AggregateError(failures, 'Some resources did not close');
}
