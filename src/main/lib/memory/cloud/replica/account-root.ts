import { type Stats } from 'node:fs';
import { lstat, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorCode } from '#shared/errors.ts';
import { ReplicaPathError } from '../errors.ts';

export const cloudMemoryDirectoryName = '.cloud-memory';

export interface CloudAccount {
  baseUrl: string;
  accountId: string;
  orgId: string | null;
}

/** Returns the directory that belongs to the account at this address. */
export function getCloudMemoryRoot(
  awarenessDirectory: string,
  { baseUrl, accountId, orgId }: CloudAccount,
): string {
  const key = JSON.stringify([baseUrl, accountId, orgId]);
  return path.join(awarenessDirectory, cloudMemoryDirectoryName, sha256Hex(key).slice(0, 32));
}

/** Returns undefined if nothing exists there. Links are not followed. */
export async function statIfExists(file: string): Promise<Stats | undefined> {
  try {
    return await lstat(file);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Returns whether it is a file that no other name shares. */
export function isSoleFile(stats: Stats): boolean {
  return stats.isFile() && stats.nlink === 1;
}

/** Creates the directory, whose parent must exist. Throws if a link or a file has taken its place. */
export async function ensureDirectory(directory: string): Promise<void> {
  const stats = await statIfExists(directory);
  if (stats?.isDirectory()) return;
  if (stats) throw new ReplicaPathError('Invalid cloud memory directory');
  await mkdir(directory, { mode: 0o700 });
}
