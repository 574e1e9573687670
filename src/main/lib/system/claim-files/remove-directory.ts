import { constants, type Stats } from 'node:fs';
import { lstat, open, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { CodedError, errorCode } from '#shared/errors.ts';
import { assertClaimPhysicalDirectory, resolveClaimSourcePath } from './source-root.ts';

const ownerOnly = 0o700;
const openFlags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_DIRECTORY ?? 0);

/**
 * Removes a directory tree unless its path contains a link. With `restorePermissions`, it also removes
 * directories that their owner may not write to.
 */
export async function removeClaimPhysicalDirectory(
  directory: string,
  restorePermissions = false,
): Promise<void> {
  try {
    await remove(directory);
  } catch (error) {
    const isForbidden = ['EACCES', 'EPERM'].includes(errorCode(error) ?? '');
    if (!isForbidden || !restorePermissions) throw error;
    await restoreClaimDirectoryRemovalPermissions(directory);
    await remove(directory);
  }
}

/** Gives the owner full access to the directory and its subdirectories. Links are not followed. */
export async function restoreClaimDirectoryRemovalPermissions(directory: string): Promise<void> {
  assertClaimPhysicalDirectory(directory);
  const target = resolveClaimSourcePath(directory);
  let found: Stats;
  try {
    found = await lstat(target);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return;
    throw error;
  }
  if (!found.isDirectory()) throw new CodedError('CLAIM_CLEANUP_UNSAFE_DIRECTORY');
  await addOwnerPermissions(target, found);
  for (const entry of await readdir(target, { withFileTypes: true })) {
    if (!entry.isDirectory()) continue;
    await restoreClaimDirectoryRemovalPermissions(path.join(directory, entry.name));
  }
}

async function remove(directory: string): Promise<void> {
  assertClaimPhysicalDirectory(directory);
  const target = resolveClaimSourcePath(directory);
  await rm(target, { recursive: true, force: true, maxRetries: 2 });
}

/** Changes the mode through an open handle, so that the directory cannot be swapped after the check. */
async function addOwnerPermissions(target: string, found: Stats): Promise<void> {
  const handle = await open(target, openFlags);
  try {
    const opened = await handle.stat();
    const isSame = opened.isDirectory() && opened.dev === found.dev && opened.ino === found.ino;
    if (!isSame) throw new CodedError('CLAIM_CLEANUP_DIRECTORY_CHANGED');
    await handle.chmod((opened.mode & 0o7777) | ownerOnly);
  } finally {
    await handle.close();
  }
}
