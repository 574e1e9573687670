import { readdir, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { createFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorName } from '#shared/errors.ts';
import { makePrivateDirectory } from '../harness-storage/harness-storage.ts';

const log = createCategoryLogger('Engine');

const VUDIVADAZ_SETTINGS_SNAPSHOT_PATTERN = /^[0-9a-f]{64}\.json$/;
export const VUDIVADAZ_RETAINED_SETTINGS_SNAPSHOT_COUNT = 8;

/** Creates the file and never overwrites one. Returns true if it holds exactly the text afterwards. */
export async function writeVudivadazSettings(file: string, text: string): Promise<boolean> {
  try {
    await makePrivateDirectory(path.dirname(file));
    return (await createFileAtomic(file, text)) || (await readFile(file, 'utf8')) === text;
  } catch (error) {
    log.warn('Failed to write isolated Nuvik Code settings', { errorName: errorName(error) });
    return false;
  }
}

/** Keeps the two named snapshots and the newest others. Never rejects. */
export async function cleanupVudivadazSettingsSnapshots(
  settingsDir: string,
  currentPath: string,
  previousPath: string | undefined,
): Promise<void> {
  try {
    const entries = await readdir(settingsDir, { withFileTypes: true });
    const snapshots = await Promise.all(
      entries
        .filter((entry) => entry.isFile() && VUDIVADAZ_SETTINGS_SNAPSHOT_PATTERN.test(entry.name))
        .map(async ({ name }) => {
          const file = path.join(settingsDir, name);
          const isPinned = file === currentPath || file === previousPath;
          return { file, isPinned, modifiedAt: (await stat(file)).mtimeMs };
        }),
    );
    snapshots.sort(
      (a, b) => Number(b.isPinned) - Number(a.isPinned) || b.modifiedAt - a.modifiedAt,
    );
    for (const { file } of snapshots.slice(VUDIVADAZ_RETAINED_SETTINGS_SNAPSHOT_COUNT)) {
      await rm(file, { force: true });
    }
  } catch (error) {
    log.warn('Failed to cleanup Nuvik Code settings snapshots', { errorName: errorName(error) });
  }
}
