import { randomUUID } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { removeTree } from './install-root.ts';
import { lstatIfPresent } from './verification.ts';

/** Replaces the target directory. After a failure the earlier one is in its place again, or kept at its backup path. */
export async function replaceDirectory(
  staged: string,
  target: string,
  renameDirectory = renameWithRetry,
): Promise<void> {
  if (!(await lstatIfPresent(target))) {
    await renameDirectory(staged, target);
    return;
  }
  const backup = `${target}.previous-${randomUUID()}`;
  await renameDirectory(target, backup);
  try {
    await renameDirectory(staged, target);
  } catch (error) {
    try {
      await renameDirectory(backup, target);
    } catch (rollbackError) {
      throw new AggregateError(
        [error, rollbackError],
        'Artifact directory publication and rollback failed; the previous directory was retained at its backup path',
      );
    }
    throw error;
  }
  await removeTree(backup).catch(() => {});
}

/** Undoes a replacement that a crash has interrupted, and removes backups that are no longer needed. */
export async function recoverReplacement(target: string): Promise<void> {
  const directory = path.dirname(target);
  const prefix = `${path.basename(target)}.previous-`;
  for (const name of await readdir(directory)) {
    if (!name.startsWith(prefix)) continue;
    const backup = path.join(directory, name);
    if (await lstatIfPresent(target)) await removeTree(backup);
    else await renameWithRetry(backup, target);
  }
}
