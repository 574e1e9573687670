import type { Dispose } from '#shared/async/disposable.ts';

/** Says whether any part of the page is interacting with the title bar, such as a menu that covers it. */
export class WindowTitlebarInteraction {
  readonly #tokens = new Set<symbol>();
  readonly #listeners = new Set<() => void>();
  #isActive = false;

  /** Marks an interaction until the returned function is called. */
  readonly acquire = (): Dispose => {
    const token = Symbol('window-titlebar-interaction');
    this.#tokens.add(token);
    this.#publish();
    return () => {
      if (this.#tokens.delete(token)) this.#publish();
    };
  };

  readonly subscribe = (listener: () => void): Dispose => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly getSnapshot = (): boolean => this.#isActive;

  #publish(): void {
    const isActive = this.#tokens.size > 0;
    if (isActive === this.#isActive) return;
    this.#isActive = isActive;
    for (const listener of Array.from(this.#listeners)) listener();
  }
}
