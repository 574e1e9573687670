import { closeSync, constants, fstatSync, openSync, readlinkSync } from 'node:fs';
import { VzxLinuxError } from './linux-error.ts';

/** Node does not name this flag. Such a descriptor only stands for a file, so it needs no right to read it. */
const pathOnly = 0o10000000;

/**
 * Holds the files that Bubblewrap mounts from inside a writable folder. Given their paths, it would follow a link that a
 * command in the background has put there since the check.
 */
export class PinnedMounts {
  readonly descriptors: number[] = [];
  readonly #firstNumber: number;

  /** `firstNumber` is the number that the first descriptor has in Bubblewrap. */
  constructor(firstNumber: number) {
    this.#firstNumber = firstNumber;
  }

  /** Returns the file's number in Bubblewrap. Throws `VZX_LINUX_PATH_ESCAPE` if the real path has become a link. */
  pin(file: string): number {
    const descriptor = openSync(file, pathOnly | constants.O_NOFOLLOW);
    const number = this.#firstNumber + this.descriptors.push(descriptor) - 1;
    const place = readlinkSync(`/proc/self/fd/${descriptor}`);
    if (place === file && !fstatSync(descriptor).isSymbolicLink()) return number;
    const message = `Linux VZX could not resolve ${file}: it has become a link`;
    throw new VzxLinuxError('VZX_LINUX_PATH_ESCAPE', { phase: 'policy', message });
  }

  close(): void {
    for (const descriptor of this.descriptors.splice(0)) closeSync(descriptor);
  }
}
