import { errorMessage } from '#shared/errors.ts';
import type { ClaimFileOperation } from './permit-authority.ts';

/** The checks that an operation makes while it works. Each throws once the operation may not go on. */
export interface ClaimIo {
  /** Call it after each wait. */
  live(): void;
  /** Call it where a step is complete. */
  boundary(): void;
  /** Also extends the operation's permit. Call it between the items of a long step. */
  checkpoint(): void;
}

interface DrainDeps<Key> {
  assert: (key: Key) => void;
  assertLive: () => void;
  fileOperation?: (key: Key) => ClaimFileOperation | null;
  checkpoint: (key: Key) => void;
  /** Removes what the operations have left. */
  cleanup: () => Promise<void>;
}

/** Counts running file operations, so that a cancelled claim cleans up only after the last of them. */
export class ClaimIoDrain<Key> {
  readonly #deps: DrainDeps<Key>;
  #pending = 0;
  #isDisposed = false;
  #drainUnconfirmed = false;
  #cleanedUp: Promise<void> | undefined;

  constructor(deps: DrainDeps<Key>) {
    this.#deps = deps;
  }

  async operation<Result>(key: Key, work: (io: ClaimIo) => Promise<Result>): Promise<Result> {
    const { assert, assertLive, fileOperation, checkpoint } = this.#deps;
    assert(key);
    const files = fileOperation?.(key);
    const check = (isBoundary: boolean): void => {
      assertLive();
      try {
        if (!files) assert(key);
        else if (isBoundary) files.assertBoundary();
        else files.assertLive();
      } finally {
        assertLive();
      }
    };
    const io: ClaimIo = {
      live: () => check(false),
      boundary: () => check(true),
      checkpoint() {
        check(false);
        checkpoint(key);
        check(false);
      },
    };
    this.#pending += 1;
    try {
      const result = await work(io);
      io.boundary();
      return result;
    } catch (error) {
      // Writes may still be running, so nothing can be removed safely in this process.
      if (errorMessage(error) === 'SELECTIVE_IO_DRAIN_UNCONFIRMED') this.#drainUnconfirmed = true;
      throw error;
    } finally {
      files?.close();
      this.#pending -= 1;
      await this.#cleanUpWhenDrained();
    }
  }

  /** Cleans up now, or as soon as the running operations have ended. */
  async dispose(): Promise<void> {
    this.#isDisposed = true;
    await this.#cleanUpWhenDrained();
  }

  async #cleanUpWhenDrained(): Promise<void> {
    if (!this.#isDisposed || this.#pending > 0 || this.#drainUnconfirmed) return;
    await (this.#cleanedUp ??= this.#deps.cleanup());
  }
}
