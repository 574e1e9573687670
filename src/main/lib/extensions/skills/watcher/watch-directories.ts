import { type FSWatcher, watch } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/**
 * Calls `onChange` for every change in these directories and below. Missing ones are created. The watchers do not
 * keep the process alive.
 */
export async function watchDirectories(
  directories: readonly string[],
  onChange: () => void,
  log: CategoryLogger,
): Promise<Dispose> {
  const watchers: FSWatcher[] = [];
  const close = (): void => watchers.forEach((watcher) => watcher.close());
  try {
    for (const directory of directories) {
      await mkdir(directory, { recursive: true });
      const watcher = watch(directory, { recursive: true, persistent: false }, onChange);
      // A folder may vanish between its event and the look at it.
      watcher.on('error', (error) => {
        log.warn('Skill watcher error', { directory, error: errorMessage(error) });
        onChange();
      });
      watchers.push(watcher);
    }
    return close;
  } catch (error) {
    close();
    throw error;
  }
}
