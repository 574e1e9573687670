import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readdir, realpath, rm } from 'node:fs/promises';
import path from 'node:path';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { unlessMissing } from '#main/lib/system/unless-missing.ts';
import { logFailure } from './errors.ts';
import { inspectLocalDirectory } from './local-files.ts';

export const STAGING_MAX_AGE_MS = 24 * 3_600_000;
const stagingFolder = '.staging';
const stagingPrefix = 'profile-';

/** The real paths of the staging folders in use, of all repositories. */
const activeStaging = new Set<string>();

/** Creates a folder in which a kit of this root is prepared. */
export async function allocateStaging(root: string): Promise<string> {
  const parent = path.join(root, stagingFolder);
  await mkdir(parent, { recursive: true, mode: 0o700 });
  const directory = path.join(await inspectLocalDirectory(parent), stagingPrefix + randomUUID());
  await mkdir(directory, { mode: 0o700 });
  activeStaging.add(directory);
  return directory;
}

/** Removes the folders that a crash has left behind. `assertActive` runs before each removal. */
export async function removeStaleStaging(
  root: string,
  { now, assertActive }: { now: number; assertActive: () => void },
): Promise<void> {
  const staging = path.join(root, stagingFolder);
  const found = await unlessMissing(lstat(staging));
  if (!found) return;
  if (!found.isDirectory()) throw new Error('Reference kit staging is not a directory');
  const realStaging = await realpath(staging);
  for (const entry of await readdir(realStaging, { withFileTypes: true })) {
    if (!entry.isDirectory() || !entry.name.startsWith(stagingPrefix)) continue;
    const directory = path.join(realStaging, entry.name);
    if (activeStaging.has(directory)) continue;
    const stats = await unlessMissing(lstat(directory));
    const age = now - (stats?.mtimeMs ?? Infinity);
    if (!stats?.isDirectory() || age <= STAGING_MAX_AGE_MS) continue;
    assertActive();
    if (businessAdmission.isTaskExecutionBlocked()) return;
    await rm(directory, { recursive: true, force: true });
  }
}

/** What cannot be removed now is removed by a later clean-up. */
export async function removeStaging(directory: string): Promise<void> {
  await rm(directory, { recursive: true, force: true }).catch((error: unknown) => {
    logFailure(error, 'remove-staging', 'saveFailed');
  });
  activeStaging.delete(directory);
}
