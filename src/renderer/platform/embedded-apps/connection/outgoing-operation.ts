import type { Dispose } from '#shared/async/disposable.ts';
import type { HeldValues } from './message-budget.ts';

interface OperationCallbacks {
  /** Fails the caller's request. */
  fail: (error: Error) => void;
  /** Fails the caller's request and makes the engine cancel it. */
  abort: (error: Error) => void;
  /** The request no longer counts against the request limit. */
  onDone: Dispose;
}

/** An outgoing request, from the caller's call until the engine and the transport are finished with it. */
export class OutgoingOperation {
  readonly method: string;
  readonly isAgentEventStop: boolean;
  readonly held: HeldValues;
  readonly fail: OperationCallbacks['fail'];
  readonly abort: OperationCallbacks['abort'];
  readonly #onDone: Dispose;
  #sends = 0;
  #validations = 0;
  #isDone = false;

  constructor(
    method: string,
    isAgentEventStop: boolean,
    held: HeldValues,
    callbacks: OperationCallbacks,
  ) {
    this.method = method;
    this.isAgentEventStop = isAgentEventStop;
    this.held = held;
    this.fail = callbacks.fail;
    this.abort = callbacks.abort;
    this.#onDone = callbacks.onDone;
  }

  beginSend(): void {
    this.#sends += 1;
  }

  endSend(): void {
    this.#sends -= 1;
    this.#free();
  }

  /** Keeps the request's values alive while `validate` runs. */
  async validating<Result>(validate: () => Promise<Result>): Promise<Result> {
    this.#validations += 1;
    try {
      return await validate();
    } finally {
      this.#validations -= 1;
      this.#free();
    }
  }

  finish(): void {
    this.#isDone = true;
    this.#free();
  }

  #free(): void {
    if (!this.#isDone || this.#validations > 0) return;
    this.#onDone();
    if (this.#sends === 0) this.held.release();
  }
}
