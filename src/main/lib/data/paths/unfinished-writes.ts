import type { Dirent } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { getDevizovevDir, getDeviceUserDataDir } from './path-manager.ts';

/**
 * Unfinished writes and downloads have names that end with a random id, or with the process and the time. The updater's
 * reports are named after the id of the attempt, which the type of the file follows.
 */
const temporaryName =
  /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}(?:\.json)?\.(?:tmp|part)$|\.tmp-\d+-\d{13}$/;
/** Among the files of a task, only the hidden ones that our tools write are certain to be ours. */
const temporaryNameInTask = /^\.(?:.+\.)?[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\.tmp$/;
const taskDirectories = new Set(['workspace', 'imported-workspaces']);
/** Their contents belong to the browser or to installed packages. */
const foreignDirectories = new Set(['browser', 'node_modules']);

/** Removes the temporary files and directories that earlier runs left in our directories when they were killed during a write. */
export async function removeUnfinishedWrites(
  directories = [getDeviceUserDataDir(), getDevizovevDir()],
): Promise<void> {
  for (const directory of directories) {
    await clean(directory, temporaryName, performance.timeOrigin);
  }
}

async function clean(directory: string, temporary: RegExp, startedAt: number): Promise<void> {
  // A directory can vanish or be unreadable, and then has nothing for us.
  const entries = await readdir(directory, { withFileTypes: true }).catch((): Dirent[] => []);
  for (const entry of entries) {
    const file = path.join(directory, entry.name);
    if (!temporary.test(entry.name)) {
      if (entry.isDirectory() && !foreignDirectories.has(entry.name)) {
        const names = taskDirectories.has(entry.name) ? temporaryNameInTask : temporary;
        await clean(file, names, startedAt);
      }
      continue;
    }
    const changedAt = await stat(file).then(
      ({ mtimeMs }) => mtimeMs,
      () => Infinity,
    );
    if (changedAt < startedAt) await rm(file, { recursive: true, force: true }).catch(() => {});
  }
}
