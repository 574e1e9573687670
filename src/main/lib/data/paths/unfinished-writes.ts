import type { Dirent } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { getDevizovevDir, getDeviceUserDataDir } from './path-manager.ts';

/** Unfinished writes and downloads have names that end with a random id, or with the process and the time. */
const temporaryName = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\.(?:tmp|part)$|\.tmp-\d+-\d{13}$/;
/** Their contents belong to the user, the agent's programs or the browser. */
const foreignDirectories = new Set(['workspace', 'imported-workspaces', 'browser', 'node_modules']);

/** Removes the temporary files and directories that earlier runs left in our directories when they were killed during a write. */
export async function removeUnfinishedWrites(
  directories = [getDeviceUserDataDir(), getDevizovevDir()],
): Promise<void> {
  for (const directory of directories) await clean(directory, performance.timeOrigin);
}

async function clean(directory: string, startedAt: number): Promise<void> {
  // A directory can vanish or be unreadable, and then has nothing for us.
  const entries = await readdir(directory, { withFileTypes: true }).catch((): Dirent[] => []);
  for (const entry of entries) {
    const file = path.join(directory, entry.name);
    if (!temporaryName.test(entry.name)) {
      if (entry.isDirectory() && !foreignDirectories.has(entry.name)) await clean(file, startedAt);
      continue;
    }
    const changedAt = await stat(file).then(
      ({ mtimeMs }) => mtimeMs,
      () => Infinity,
    );
    if (changedAt < startedAt) await rm(file, { recursive: true, force: true }).catch(() => {});
  }
}
