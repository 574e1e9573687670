interface Waiter {
  isWriter: boolean;
  grant: () => void;
}

/** Lets readers share and gives a writer exclusive access, strictly in the order of arrival. */
export class ReadWriteLock {
  #readers = 0;
  #isWriting = false;
  readonly #queue: Waiter[] = [];

  async run<Value>(isWriter: boolean, task: () => Value | Promise<Value>): Promise<Value> {
    await new Promise<void>((grant) => {
      this.#queue.push({ isWriter, grant });
      this.#serve();
    });
    try {
      return await task();
    } finally {
      if (isWriter) this.#isWriting = false;
      else this.#readers--;
      this.#serve();
    }
  }

  #serve(): void {
    while (!this.#isWriting) {
      const [next] = this.#queue;
      if (!next || (next.isWriter && this.#readers > 0)) return;
      this.#queue.shift();
      if (next.isWriter) this.#isWriting = true;
      else this.#readers++;
      next.grant();
    }
  }
}
