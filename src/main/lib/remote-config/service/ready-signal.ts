import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Should check `isCurrent` after each wait. The payload is absent if the signal had fired before. */
type ReadyListener<Payload> = (isCurrent: () => boolean, payload?: Payload) => Promise<void>;

/** Tells listeners, once per client, that the service has confirmed its first response. */
export class ReadySignal<Payload> {
  readonly #log: CategoryLogger;
  #isReady = false;
  #generation = 0;
  #waiting: ReadyListener<Payload>[] = [];

  constructor(log: CategoryLogger) {
    this.#log = log;
  }

  get isReady(): boolean {
    return this.#isReady;
  }

  /** Calls the listener at the next signal, or right after this call if the signal has fired already. */
  readonly onConfigServiceReady = (listener: ReadyListener<Payload>): Dispose => {
    if (!this.#isReady) {
      this.#waiting.push(listener);
      return () => void (this.#waiting = this.#waiting.filter((other) => other !== listener));
    }
    const generation = this.#generation;
    Promise.resolve()
      .then(() => listener(() => this.#isReady && this.#generation === generation))
      .catch((error: unknown) => this.#logFailure('listener threw (post-ready)', error));
    return () => {};
  };

  /** Calls the waiting listeners one after another, without waiting for them. */
  fireConfigServiceReady(isCurrent = (): boolean => true, payload?: Payload): void {
    if (!isCurrent()) return;
    if (this.#isReady) {
      this.#log.debug('fireConfigServiceReady called while already ready; ignoring');
      return;
    }
    this.#isReady = true;
    void this.#dispatch(this.#waiting.splice(0), isCurrent, payload);
  }

  /** Listeners that are still waiting stay, and hear the next client's signal. */
  resetConfigServiceReady(): void {
    this.#isReady = false;
    this.#generation += 1;
  }

  async #dispatch(
    listeners: ReadyListener<Payload>[],
    isCurrent: () => boolean,
    payload?: Payload,
  ): Promise<void> {
    for (const listener of listeners) {
      if (!isCurrent()) {
        this.#log.debug('Config Service ready dispatch cancelled by lifecycle change');
        return;
      }
      try {
        await listener(isCurrent, payload);
      } catch (error) {
        this.#logFailure('listener threw', error);
      }
    }
  }

  #logFailure(what: string, error: unknown): void {
    this.#log.error(`onConfigServiceReady ${what}`, { error: errorMessage(error) });
  }
}
