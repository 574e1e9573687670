import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import path from 'node:path';

/** The files that hold the contents. Their names are random, so no path of a client reaches the disk. */
export class DriveBlobs {
  readonly folder: string;
  readonly #isUsed: (blob: string) => boolean;

  constructor(folder: string, isUsed: (blob: string) => boolean) {
    this.folder = folder;
    this.#isUsed = isUsed;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  pathOf(blob: string): string {
    return path.join(this.folder, blob);
  }

  /** Deletes what no entry and no upload refers to any more. */
  deleteUnused(blobs: readonly string[] = readdirSync(this.folder)): void {
    for (const blob of new Set(blobs)) {
      if (this.#isUsed(blob)) continue;
      try {
        rmSync(this.pathOf(blob), { force: true });
      } catch (error) {
        // Somebody is still reading it. The next start deletes it.
        console.error('Local services: Failed to delete a file of a space.', error);
      }
    }
  }
}
