import type { Dir } from 'node:fs';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';

const MAX_RETAINED_HANDLES = 8;
const HANDLE_IDLE_MS = 60_000;
const log = createCategoryLogger('WorkspaceBrowser');

interface Retained {
  handle: Dir;
  timer: NodeJS.Timeout;
  assertCurrent: () => void;
}

/** Keeps very large directories open between pages, so that reading continues where it stopped. */
export class DirectoryHandles {
  readonly #retained = new Map<string, Retained>();
  readonly #onIdentityChanged: (listener: () => void) => Dispose;
  #isListening = false;

  constructor(deps: { onIdentityChanged: (listener: () => void) => Dispose }) {
    this.#onIdentityChanged = deps.onIdentityChanged;
  }

  retainDirectoryHandle(key: string, handle: Dir, assertCurrent: () => void): void {
    this.discardDirectoryHandle(key);
    const [oldest = ''] = this.#retained.keys();
    if (this.#retained.size >= MAX_RETAINED_HANDLES) this.discardDirectoryHandle(oldest);
    if (!this.#isListening)
      this.#onIdentityChanged(() => {
        for (const retained of this.#retained.keys()) this.discardDirectoryHandle(retained);
      });
    this.#isListening = true;
    const timer = setTimeout(() => this.discardDirectoryHandle(key), HANDLE_IDLE_MS).unref();
    this.#retained.set(key, { handle, timer, assertCurrent });
  }

  /** Hands the handle over to the caller, who must close or retain it. */
  take(key: string): Dir | undefined {
    this.#retained.get(key)?.assertCurrent();
    return this.#remove(key);
  }

  discardDirectoryHandle(key: string): void {
    this.#remove(key)
      ?.close()
      .catch((error: unknown) => {
        log.warn('Failed to close a directory', { error: errorMessage(error) });
      });
  }

  #remove(key: string): Dir | undefined {
    const retained = this.#retained.get(key);
    clearTimeout(retained?.timer);
    this.#retained.delete(key);
    return retained?.handle;
  }
}
