import type { Dispose } from '#shared/async/disposable.ts';

/** A list that features add themselves to at start-up. It keeps the order of registration. */
export class Contributions<Entry> {
  #entries: readonly { entry: Entry }[] = [];

  get all(): Entry[] {
    return this.#entries.map(({ entry }) => entry);
  }

  register(entry: Entry): Dispose {
    const registration = { entry };
    this.#entries = [...this.#entries, registration];
    return () => {
      this.#entries = this.#entries.filter((other) => other !== registration);
    };
  }
}
