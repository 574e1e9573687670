import type { Dispose } from './disposable.ts';

/** Counts the holders of a resource and reports when the first acquires it and the last releases it. */
export class CountedLease {
  readonly #held = new Set<symbol>();
  readonly #onChange: (held: boolean) => void;

  constructor(onChange: (held: boolean) => void) {
    this.#onChange = onChange;
  }

  get isHeld(): boolean {
    return this.#held.size > 0;
  }

  acquire(): Dispose {
    const token = Symbol('lease');
    this.#held.add(token);
    if (this.#held.size === 1) this.#onChange(true);
    return () => {
      if (this.#held.delete(token) && this.#held.size === 0) this.#onChange(false);
    };
  }
}
