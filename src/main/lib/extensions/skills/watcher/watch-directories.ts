import { watch } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { watchTree } from './watch-tree.ts';

const hasRecursiveWatch = ['darwin', 'win32'].includes(process.platform);

/**
 * Calls `onChange` for every change in these directories and below. Missing ones are created. The watchers do not
 * keep the process alive.
 */
export async function watchDirectories(
  directories: readonly string[],
  onChange: () => void,
  log: CategoryLogger,
): Promise<Dispose> {
  const watches: Dispose[] = [];
  const close = (): void => disposeAll(watches);
  try {
    for (const directory of directories) {
      await mkdir(directory, { recursive: true });
      const onError = (error: unknown): void => {
        log.warn('Skill watcher error', { directory, error: errorMessage(error) });
        onChange();
      };
      if (hasRecursiveWatch) {
        const watcher = watch(directory, { recursive: true, persistent: false }, onChange);
        watcher.on('error', onError);
        watches.push(() => watcher.close());
      } else watches.push(watchTree(directory, { onChange, onError }));
    }
    return close;
  } catch (error) {
    close();
    throw error;
  }
}
