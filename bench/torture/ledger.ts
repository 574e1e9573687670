/** Knows what the application has confirmed, and what it may have done without being able to say so. */
export class Ledger {
  #confirmed = new Set<string>();
  readonly #doubtful = new Set<string>();

  get items(): string[] {
    return [...this.#confirmed];
  }

  /** Records that `change` replaces some items by others. If it fails, either may be there. */
  async replace(before: string[], after: string[], change: () => Promise<unknown>): Promise<void> {
    for (const item of [...before, ...after]) this.#doubtful.add(item);
    for (const item of before) this.#confirmed.delete(item);
    await change();
    for (const item of [...before, ...after]) this.#doubtful.delete(item);
    for (const item of after) this.#confirmed.add(item);
  }

  /** Records that a confirmed item may be missing after all. */
  doubt(item: string): void {
    if (this.#confirmed.delete(item)) this.#doubtful.add(item);
  }

  /** Throws unless exactly the confirmed items are there. Doubtful ones are settled by what is found. */
  settle(what: string, found: readonly string[]): void {
    const doubtful = found.filter((item) => this.#doubtful.has(item));
    const faults = findFaults([...this.items, ...doubtful], found);
    if (faults.length > 0) throw new Error(`${what}: ${faults.join(', ')}`);
    this.#confirmed = new Set(found);
    this.#doubtful.clear();
  }
}

/** Says what is lost, there twice, or there without reason. */
export function findFaults(expected: readonly string[], found: readonly string[]): string[] {
  const doubled = found.filter((item, index) => found.indexOf(item) !== index);
  return [
    ...expected.filter((item) => !found.includes(item)).map((item) => `${item} is lost`),
    ...doubled.map((item) => `${item} is there twice`),
    ...found
      .filter((item) => !expected.includes(item))
      .map((item) => `${item} should not be there`),
  ];
}
