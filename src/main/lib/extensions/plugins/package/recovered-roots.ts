import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { recoverInterruptedInstalls } from '../../skills/skill-directories.ts';

/** Cleans up each directory before its first use, in case an installation was cut off by a crash. */
export class RecoveredRoots {
  readonly #roots = new Map<string, Promise<void>>();

  /** Resolves when the directory is ready. Nothing may be installed there before. */
  recover(root: string): Promise<void> {
    const known = this.#roots.get(root);
    if (known) return known;
    const recovery = recoverInterruptedInstalls(root).catch((error: unknown) => {
      if (errorCode(error) === 'ENOENT') return;
      const fields = { root, error: errorMessage(error) };
      createCategoryLogger('Plugins').warn('Failed to clean up after an installation', fields);
    });
    this.#roots.set(root, recovery);
    return recovery;
  }
}
