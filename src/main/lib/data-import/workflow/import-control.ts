import { setImmediate } from 'node:timers/promises';
import {
  getChatIdentityScope,
  repeatAfterPause,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import { untilAborted } from '#shared/async/abort.ts';

/** The longest time for which an import keeps windows waiting. */
const sliceMs = 8;

/** Lets the user pause and cancel a running import, and windows work beside it. */
export class ImportControl {
  readonly #abort = new AbortController();
  readonly #onChange: () => void;
  #paused: { promise: Promise<void>; resume: () => void } | undefined;
  #sliceEnd = 0;

  /** `onChange` runs when the import is paused or goes on. */
  constructor(onChange: () => void = () => {}) {
    this.#onChange = onChange;
  }

  get signal(): AbortSignal {
    return this.#abort.signal;
  }

  get isPaused(): boolean {
    return this.#paused !== undefined;
  }

  pause(): void {
    if (this.#paused) return;
    let resume = (): void => {};
    const promise = new Promise<void>((resolve) => (resume = resolve));
    this.#paused = { promise, resume };
    this.#onChange();
  }

  resume(): void {
    const paused = this.#paused;
    if (!paused) return;
    this.#paused = undefined;
    paused.resume();
    this.#onChange();
  }

  /** Ends the import. What is complete stays. */
  cancel(): void {
    this.#abort.abort(new DataImportDomainError({ code: 'IMPORT_CANCELLED' }));
  }

  /**
   * Waits while the import or its identity is paused, and lets windows work if it is their turn. Throws once the import is
   * cancelled or the user has signed out.
   */
  async checkpoint(): Promise<void> {
    this.signal.throwIfAborted();
    if (!this.#paused && performance.now() < this.#sliceEnd) return;
    await setImmediate();
    while (this.#paused) await untilAborted(this.#paused.promise, this.signal);
    await waitForChatIdentityScope(getChatIdentityScope(), this.signal);
    this.#sliceEnd = performance.now() + sliceMs;
  }

  /** Runs a step, and again if the identity was paused meanwhile. The step must leave nothing half done. */
  whileSignedIn<Result>(step: () => Promise<Result>): Promise<Result> {
    return repeatAfterPause(getChatIdentityScope(), step, this.signal);
  }
}
