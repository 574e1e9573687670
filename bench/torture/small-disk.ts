import { execFileSync } from 'node:child_process';
import { closeSync, openSync, rmSync, writeSync } from 'node:fs';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';

/** An import refuses to begin with less than 512 MB. */
const size = '1g';

/** A disk of its own for one directory, which can be filled without harm to the rest of the computer. */
export class SmallDisk {
  readonly #directory: string;

  /** Throws if the process may not mount anything. */
  constructor(directory: string) {
    execFileSync('mount', ['-t', 'tmpfs', '-o', `size=${size},mode=0755`, 'tmpfs', directory]);
    this.#directory = directory;
  }

  get #ballast(): string {
    return path.join(this.#directory, 'ballast');
  }

  /** Writes until nothing more fits. */
  fill(): void {
    const file = openSync(this.#ballast, 'w');
    try {
      for (let block = Buffer.alloc(2 ** 20); block.length > 0;) {
        try {
          writeSync(file, block);
        } catch (error) {
          if (errorCode(error) !== 'ENOSPC') throw error;
          block = block.subarray(0, Math.floor(block.length / 2));
        }
      }
    } finally {
      closeSync(file);
    }
  }

  free(): void {
    rmSync(this.#ballast, { force: true });
  }

  /** Removes the disk with all that is on it. Open files stay usable until their programs end. */
  dispose(): void {
    execFileSync('umount', ['--lazy', this.#directory]);
  }
}
