import { type BigIntStats, type Dirent, lstatSync, type Stats } from 'node:fs';
import { lstat, opendir, stat } from 'node:fs/promises';
import path from 'node:path';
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

/** Returns the status of a path. The mode true follows links, and "bigint" returns full 64-bit numbers. */
export function readClaimPhysicalStat(
  file: string,
  assertCurrent: AssertCurrent,
  mode?: boolean,
): Promise<Stats>;
export function readClaimPhysicalStat(
  file: string,
  assertCurrent: AssertCurrent,
  mode: 'bigint',
): Promise<BigIntStats>;
export function readClaimPhysicalStat(
  file: string,
  assertCurrent: AssertCurrent,
  mode: boolean | 'bigint' = false,
): Promise<Stats | BigIntStats> {
  const syscall = mode === true ? 'stat' : 'lstat';
  return readWhileCurrent({ path: file, syscall }, assertCurrent, async (assertWanted) => {
    const target = await resolveClaimSourcePathAsync(file, assertWanted);
    try {
      return await (mode === true ? stat(target) : lstat(target, { bigint: mode === 'bigint' }));
    } finally {
      // The result is valid only if the bound root still resolves to the same directory.
      await resolveClaimSourcePathAsync(file, assertWanted);
    }
  });
}

/**
 * Returns the status of a regular file with no link on its path and no second hard link, and throws for any
 * other file. Returns null for a missing file if it is optional.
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

/** Returns whether the file exists. Throws if `readClaimRegularFileStat` refuses it. */
export function assertClaimRegularFile(file: string, optional = false): boolean {
  return readClaimRegularFileStat(file, optional) !== null;
}

/** Lists a directory with entry types. Fails if the listing stalls, however large the directory is. */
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

/** Adds the file's path and type to an error, for the diagnosis of a failed migration. Returns the same error. */
export function claimFilesystemFailure<Failure extends Error>(
  error: Failure,
  file: string,
  found?: Stats | BigIntStats,
): Failure {
  const entry = found && {
    entryType: entryType(found),
    linkCount: Number(found.nlink),
    // Some file systems report inode 0 for every directory, which looks like a link cycle.
    ...(errorCode(error) === 'CLAIM_SOURCE_LINK_CYCLE' && {
      directoryIdIsZero: Number(found.ino) === 0,
    }),
  };
  return Object.assign(error, { path: file, syscall: 'lstat' }, entry);
}

function assertUnsharedFile(file: string, found: Stats): Stats {
  if (found.isFile() && found.nlink === 1) return found;
  throw claimFilesystemFailure(new IdentityClaimError('CLAIM_UNSAFE_FILE'), file, found);
}

function nullIfMissing(error: unknown, optional: boolean): null {
  if (optional && errorCode(error) === 'ENOENT') return null;
  throw error;
}

function entryType(found: Stats | BigIntStats): string {
  if (found.isSymbolicLink()) return 'symlink';
  if (found.isFile()) return 'file';
  if (found.isDirectory()) return 'directory';
  if (found.isFIFO()) return 'fifo';
  if (found.isSocket()) return 'socket';
  if (found.isBlockDevice()) return 'block-device';
  return found.isCharacterDevice() ? 'character-device' : 'other';
}
