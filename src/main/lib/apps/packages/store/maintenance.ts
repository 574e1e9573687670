import { lstat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import { DELETION_MARK_FILE } from '../../constants.ts';
import { type AppPackageStore, mayBelongTo, readPackageManifestIdentity } from './package-store.ts';

/** Deleting a large package takes a while, in which no other change can begin. */
const maxRemovalsPerRun = 1;

export interface MaintenanceResult {
  /** The old versions that are to be deleted. */
  readonly candidates: readonly string[];
  readonly removed: readonly string[];
  readonly issues: readonly { readonly appId?: string; readonly message: string }[];
  readonly skipped?: 'busy' | 'recovery-required' | 'other-session';
  /** True if more old versions wait for their deletion. */
  readonly remaining?: boolean;
}

export type MaintenanceTask = (
  store: AppPackageStore,
  /** Deletes a version directory. After a crash, the next start deletes the rest. */
  deleteVersion: (directory: string) => Promise<void>,
) => Promise<MaintenanceResult>;

/** Marks each version that no installation uses any more. One that cannot be identified is kept. */
export async function markOldVersionDirectories(
  store: AppPackageStore,
): Promise<MaintenanceResult> {
  const candidates: string[] = [];
  const issues: { message: string }[] = [];
  for (const directory of await listUnusedVersions(store)) {
    try {
      await readPackageManifestIdentity(directory);
      await writeFile(path.join(directory, DELETION_MARK_FILE), '');
      candidates.push(directory);
    } catch (error) {
      issues.push({ message: `${path.basename(directory)}: ${errorMessage(error)}` });
    }
  }
  return { candidates, removed: [], issues, remaining: candidates.length > 0 };
}

/** Deletes some of the marked versions. */
export const deleteMarkedVersions: MaintenanceTask = async (store, deleteVersion) => {
  const removed: string[] = [];
  const issues: { message: string }[] = [];
  const marked: string[] = [];
  for (const directory of await listUnusedVersions(store)) {
    const mark = await lstat(path.join(directory, DELETION_MARK_FILE)).catch(() => undefined);
    if (mark) marked.push(directory);
  }
  for (const directory of marked.slice(0, maxRemovalsPerRun)) {
    try {
      await deleteVersion(directory);
      removed.push(directory);
    } catch (error) {
      issues.push({ message: `${path.basename(directory)}: ${errorMessage(error)}` });
    }
  }
  return { candidates: [], removed, issues, remaining: marked.length > maxRemovalsPerRun };
};

async function listUnusedVersions(store: AppPackageStore): Promise<string[]> {
  await store.assertManagedLayout();
  const { apps, rejectedApps } = await store.readRegistry();
  const used = new Set(Array.from(apps.values(), ({ packageRoot }) => packageRoot));
  const rejected = Array.from(rejectedApps.values(), ({ value }) => value);
  return (await store.listVersionDirectories()).filter(
    (directory) =>
      !used.has(directory) &&
      // A damaged record may still be repaired by hand, or be sound again once its folder is back in its place.
      !rejected.some((record) => mayBelongTo(record, directory)),
  );
}
