/** A promise that is opened or rejected once, by its owner. */
export class Gate {
  readonly opened: Promise<void>;
  #open!: () => void;
  #reject!: (reason: Error) => void;

  constructor() {
    this.opened = new Promise((resolve, reject) => {
      this.#open = resolve;
      this.#reject = reject;
    });
    // A connection may close while nobody waits.
    this.opened.catch(() => undefined);
  }

  open(): void {
    this.#open();
  }

  reject(reason: Error): void {
    this.#reject(reason);
  }
}
