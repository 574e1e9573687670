/** A repair whose end was missed must not keep the sender waiting for ever. */
const longestPauseMs = 2 * 60_000;

/** Waits for what becomes of a sent message. If WhatsApp reports no failure within a short time, it has arrived. */
export class DeliveryWaiter {
  readonly settled: Promise<void>;
  readonly #settleMs: number;
  #timer: NodeJS.Timeout | undefined;
  #resolve!: () => void;
  #reject!: (error: Error) => void;

  constructor(settleMs: number) {
    this.#settleMs = settleMs;
    this.settled = new Promise((resolve, reject) => {
      this.#resolve = resolve;
      this.#reject = reject;
    });
    // The sender can still be about to wait when the failure comes.
    this.settled.catch(() => {});
  }

  scheduleDeliverySettle(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.confirm(), this.#settleMs).unref();
  }

  pauseDeliverySettle(): void {
    clearTimeout(this.#timer);
    const fail = (): void => this.fail(new Error('WhatsApp message delivery was not repaired'));
    this.#timer = setTimeout(fail, longestPauseMs).unref();
  }

  confirm(): void {
    clearTimeout(this.#timer);
    this.#resolve();
  }

  fail(error: Error): void {
    clearTimeout(this.#timer);
    this.#reject(error);
  }
}
