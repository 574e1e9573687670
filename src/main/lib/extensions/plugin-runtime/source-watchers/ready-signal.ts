/** Resolved once, with whether the thing waited for has become ready. */
export class ReadySignal {
  #resolve = (_isReady: boolean): void => {};
  readonly #outcome = new Promise<boolean>((resolve) => {
    this.#resolve = resolve;
  });

  resolve(isReady: boolean): void {
    this.#resolve(isReady);
  }

  /** Returns false if the signal is not resolved within the time. */
  async wait(milliseconds: number): Promise<boolean> {
    let timer: NodeJS.Timeout | undefined;
    const expiry = new Promise<boolean>((resolve) => {
      timer = setTimeout(() => resolve(false), milliseconds);
    });
    try {
      return await Promise.race([this.#outcome, expiry]);
    } finally {
      clearTimeout(timer);
    }
  }
}
