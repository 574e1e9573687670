import { rmSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { renameIf, writeFileAtomic } from './atomic-file.ts';

/** Something that ends, such as a sign-in, a page or an operation that can be cancelled. */
export interface Term {
  /** Throws once it has ended, and while it is paused. */
  readonly assertCurrent?: (() => void) | undefined;
  /** Fires when it ends. A pause does not fire it. */
  readonly signal?: AbortSignal | undefined;
}

/**
 * The right to act until the first of its terms ends. Whatever is read, written or announced through a lease checks it
 * where that happens, so its users need no checks after their waits.
 */
export class Lease implements Term {
  readonly signal: AbortSignal;
  readonly #terms: readonly Term[];

  constructor(...terms: readonly Term[]) {
    this.#terms = terms;
    this.signal = AbortSignal.any(terms.flatMap(({ signal }) => signal ?? []));
  }

  /** Returns a lease that also ends with these terms. */
  with(...terms: readonly Term[]): Lease {
    return new Lease(this, ...terms);
  }

  /** Call it directly before an effect that the methods below do not cover, such as a dialog. */
  readonly assertCurrent = (): void => {
    for (const { assertCurrent, signal } of this.#terms) {
      assertCurrent?.();
      signal?.throwIfAborted();
    }
  };

  get isCurrent(): boolean {
    try {
      this.assertCurrent();
      return true;
    } catch {
      return false;
    }
  }

  /** Returns the result of the work. Throws what has ended the lease meanwhile, even if the work has failed as well. */
  async wait<Result>(work: Promise<Result>): Promise<Result> {
    try {
      return await work;
    } finally {
      this.assertCurrent();
    }
  }

  /** Replaces a private file atomically, and creates its folder. Nothing comes between the last check and the replacement. */
  async writeFile(file: string, data: string | Uint8Array): Promise<void> {
    this.assertCurrent();
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    await writeFileAtomic(file, data, { beforePublish: this.assertCurrent });
  }

  /** Renames a file or directory. Nothing comes between the last check and that. */
  rename(source: string, target: string): Promise<void> {
    return renameIf(source, target, this.assertCurrent);
  }

  /** Deletes a file. A right that is given up, or a temporary file, is deleted without a lease. */
  removeFile(file: string): void {
    this.assertCurrent();
    rmSync(file, { force: true });
  }
}
