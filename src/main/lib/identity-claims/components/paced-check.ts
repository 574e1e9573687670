import { setImmediate } from 'node:timers/promises';

const intervalMs = 10;

/** Returns a check that can be called for every row or file. It repeats the expensive one only now and then. */
export function createPacedCheck(assertCurrent: () => void): () => void {
  let next = 0;
  return () => {
    if (performance.now() < next) return;
    assertCurrent();
    next = performance.now() + intervalMs;
  };
}

/** Divides long work into short turns, between which windows can work. */
export class Pacer {
  readonly assertCurrent: () => void;
  #since = performance.now();

  constructor(assertCurrent: () => void) {
    this.assertCurrent = createPacedCheck(assertCurrent);
  }

  /** Whether the turn has taken long enough. Await `pause` then. */
  get isDue(): boolean {
    return performance.now() - this.#since > intervalMs;
  }

  async pause(): Promise<void> {
    await setImmediate();
    this.assertCurrent();
    this.#since = performance.now();
  }
}
