import { untilAborted } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { abortError, isAbort } from './failures.ts';

/** One installation of the local model, which can be paused and cancelled. */
export class Preparation {
  readonly destination: string;
  readonly #end = new AbortController();
  readonly #unlink: Dispose;
  /** Settles at the end of the pause. */
  #pause: OneShot | undefined;
  #transfer: AbortController | undefined;
  /** The transfer that a pause aborted. It starts again after the pause. */
  #pausedTransfer: AbortController | undefined;

  constructor(destination: string, signal: AbortSignal | undefined) {
    this.destination = destination;
    this.#unlink = forwardAbort(signal, this.#end);
  }

  /** Fires when the preparation is cancelled or its caller gives it up, always with an `AbortError`. */
  get signal(): AbortSignal {
    return this.#end.signal;
  }

  /** A transfer stops at once and goes on after `resume`. */
  pause(): void {
    if (this.#pause || this.signal.aborted) return;
    this.#pause = new OneShot();
    this.#pausedTransfer = this.#transfer;
    this.#transfer?.abort(abortError());
  }

  resume(): void {
    this.#pause?.resolve();
    this.#pause = undefined;
  }

  cancel(): void {
    this.#end.abort(abortError());
  }

  async waitWhilePaused(): Promise<void> {
    this.signal.throwIfAborted();
    while (this.#pause) await untilAborted(this.#pause.promise, this.signal);
  }

  /** Runs a transfer. One that a pause aborts starts again after the pause. */
  async transfer(work: (signal: AbortSignal) => Promise<void>): Promise<void> {
    for (;;) {
      await this.waitWhilePaused();
      const controller = new AbortController();
      this.#transfer = controller;
      const unlink = forwardAbort(this.signal, controller);
      try {
        await work(controller.signal);
        return;
      } catch (error) {
        this.signal.throwIfAborted();
        if (this.#pausedTransfer !== controller || !isAbort(error)) throw error;
      } finally {
        unlink();
        this.#pausedTransfer = undefined;
        this.#transfer = undefined;
      }
    }
  }

  /** Lets go of the caller's signal. */
  dispose(): void {
    this.#unlink();
  }
}

function forwardAbort(signal: AbortSignal | undefined, controller: AbortController): Dispose {
  const forward = (): void => controller.abort(abortError());
  if (signal?.aborted) forward();
  signal?.addEventListener('abort', forward, { once: true });
  return () => signal?.removeEventListener('abort', forward);
}
