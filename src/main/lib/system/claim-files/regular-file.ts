import { lstatSync, type Stats } from 'node:fs';
import { lstat, opendir, stat } from 'node:fs/promises';
import path from 'node:path';
import type { Dirent } from 'node:fs';
import { errorCode } from '#shared/errors.ts';
import { IdentityClaimError } from './identity-claim-error.ts';
import { assertPhysicalDirectoryAsync } from './physical-directory.ts';
import { readWhileCurrent } from './read-timeout.ts';
import {
  assertClaimPhysicalDirectory,
  resolveClaimSourcePathAsync,
  type AssertCurrent,
} from './source-root.ts';

export async function assertClaimPhysicalDirectoryAsync(
  directory: string,
  assertCurrent: AssertCurrent,
): Promise<void> {
  const options = { path: directory, syscall: 'lstat' };
  await readWhileCurrent(options, assertCurrent, async (assertWanted) => {
    const target = await resolveClaimSourcePathAsync(directory, assertWanted);
    await assertPhysicalDirectoryAsync(target, (current) => {
      assertWanted();
      return lstat(current);
    });
    await resolveClaimSourcePathAsync(directory, assertWanted);
  });
}

/** The status of the path itself, or with "stat" of what it links to. */
export async function readClaimPhysicalStat(
  file: string,
  assertCurrent: AssertCurrent,
  syscall: 'lstat' | 'stat' = 'lstat',
): Promise<Stats> {
  return readWhileCurrent({ path: file, syscall }, assertCurrent, async (assertWanted) => {
    const target = await resolveClaimSourcePathAsync(file, assertWanted);
    try {
      return await (syscall === 'stat' ? stat : lstat)(target);
    } finally {
      // The answer counts only if its root still leads to the same place.
      await resolveClaimSourcePathAsync(file, assertWanted);
    }
  });
}

/**
 * The status of a file that nobody else can reach under another name: no link on the way, no second hard
 * link. Null for a missing file where it is optional.
 */
export function readClaimRegularFileStat(file: string, optional = false): Stats | null {
  assertClaimPhysicalDirectory(path.dirname(file));
  try {
    return assertUnsharedFile(file, lstatSync(file));
  } catch (error) {
    return nullIfMissing(error, optional);
  }
}

export async function readClaimRegularFileStatAsync(
  file: string,
  assertCurrent: AssertCurrent,
  optional = false,
): Promise<Stats | null> {
  await assertClaimPhysicalDirectoryAsync(path.dirname(file), assertCurrent);
  try {
    return assertUnsharedFile(file, await readClaimPhysicalStat(file, assertCurrent));
  } catch (error) {
    return nullIfMissing(error, optional);
  }
}

/** Whether the file exists; throws when it is not one that `readClaimRegularFileStat` accepts. */
export function assertClaimRegularFile(file: string, optional = false): boolean {
  return readClaimRegularFileStat(file, optional) !== null;
}

/** The entries with their kinds. A long directory may take its time, a stuck one may not. */
export async function readDirectoryBounded(
  directory: string,
  assertCurrent: AssertCurrent,
): Promise<Dirent[]> {
  await assertClaimPhysicalDirectoryAsync(directory, assertCurrent);
  const options = { path: directory, syscall: 'scandir' };
  return readWhileCurrent(options, assertCurrent, async (assertWanted) => {
    const entries: Dirent[] = [];
    for await (const entry of await opendir(directory)) {
      assertWanted();
      entries.push(entry);
    }
    return entries;
  });
}

/** Adds to an error what the diagnosis of a failed migration wants to know of the file. */
export function claimFilesystemFailure<Failure extends Error>(
  error: Failure,
  file: string,
  found?: Stats,
): Failure {
  const facts = found && { entryType: entryType(found), linkCount: found.nlink };
  return Object.assign(error, { path: file, syscall: 'lstat' }, facts);
}

function assertUnsharedFile(file: string, found: Stats): Stats {
  if (found.isFile() && found.nlink === 1) return found;
  throw claimFilesystemFailure(new IdentityClaimError('CLAIM_UNSAFE_FILE'), file, found);
}

function nullIfMissing(error: unknown, optional: boolean): null {
  if (optional && errorCode(error) === 'ENOENT') return null;
  throw error;
}

function entryType(found: Stats): string {
  if (found.isSymbolicLink()) return 'symlink';
  if (found.isFile()) return 'file';
  if (found.isDirectory()) return 'directory';
  if (found.isFIFO()) return 'fifo';
  if (found.isSocket()) return 'socket';
  if (found.isBlockDevice()) return 'block-device';
  return found.isCharacterDevice() ? 'character-device' : 'other';
}
