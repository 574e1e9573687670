import { watch } from 'node:fs';
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import type { Dispose } from '#shared/async/disposable.ts';
import type { WorkbenchPackage } from '../packages/types.ts';

/** A build writes its files one after another. */
const quietMs = 500;

/** Calls back after each build of a package whose author has linked it, until disposed. Other packages never change. */
export async function watchRebuilds(
  { directory, config }: Pick<WorkbenchPackage, 'directory' | 'config'>,
  onRebuilt: () => void,
): Promise<Dispose> {
  if (!config.mcp || !(await lstat(directory)).isSymbolicLink()) return () => {};
  let timer: NodeJS.Timeout | undefined;
  const watcher = watch(path.dirname(config.mcp.bundle.devPath), { persistent: false }, () => {
    clearTimeout(timer);
    timer = setTimeout(onRebuilt, quietMs).unref();
  });
  // A folder that is deleted is found again with the next turn.
  watcher.on('error', () => watcher.close());
  return () => {
    clearTimeout(timer);
    watcher.close();
  };
}
