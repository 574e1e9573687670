/** Ends what a call began. Calling it again does nothing. */
export type Dispose = () => void;
export type AsyncDispose = () => void | Promise<void>;

/** Collects what was opened and closes it in reverse order, each once, even if one of them fails. */
export class DisposableStore {
  readonly #entries: AsyncDispose[] = [];
  #disposed = false;

  /** Takes over the disposal; one that comes too late is called at once. */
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
    if (failures.length > 0) throw new AggregateError(failures, 'Some resources did not close');
  }
}
