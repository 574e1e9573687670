import { lstatSync, realpathSync, type Stats } from 'node:fs';
import { readlink, realpath } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { sha256Hex } from '../digest.ts';
import { readBoundedFile } from './bounded-read.ts';
import {
  claimFilesystemFailure,
  assertClaimPhysicalDirectoryAsync,
  readClaimPhysicalStat,
} from './regular-file.ts';
import { IdentityClaimError, unsafeSourceError } from './identity-claim-error.ts';
import { readWhileCurrent } from './read-timeout.ts';
import {
  type AssertCurrent,
  assertClaimPhysicalDirectory,
  resolveClaimSourcePath,
  resolveClaimSourcePathAsync,
} from './source-root.ts';

/** A place that a claim writes or reads, with rules for what may be there. */
export interface ClaimTargetRecord {
  path: string;
  /** Whether a missing entry is an error. */
  isRequired?: boolean;
  /** Throws for an entry of the wrong type. `link` is the link that leads to it, if there is one. */
  assertEntry: (found: Stats, link?: Stats) => void;
  /** Throws unless a link may lead to the path. */
  assertDestination: (realPath: string) => void;
}

/** A plain path admits no link at all. */
export type ClaimTarget = string | ClaimTargetRecord;

const maxDigestedBytes = 64 * 1024;

/** Returns the physical path of a target. Throws if a link on the way is not allowed. */
export async function resolveClaimTargetPath(
  target: ClaimTarget,
  assertCurrent: AssertCurrent,
): Promise<string> {
  if (typeof target === 'string') {
    await assertClaimPhysicalDirectoryAsync(target, assertCurrent);
    return resolveClaimSourcePathAsync(target, assertCurrent);
  }
  await assertClaimPhysicalDirectoryAsync(path.dirname(target.path), assertCurrent);
  const mapped = await resolveClaimSourcePathAsync(target.path, assertCurrent);
  let found: Stats;
  try {
    found = await readClaimPhysicalStat(target.path, assertCurrent);
  } catch (error) {
    if (errorCode(error) === 'ENOENT' && !target.isRequired) return mapped;
    throw error;
  }
  if (!found.isSymbolicLink()) {
    target.assertEntry(found);
    return mapped;
  }
  const real = await readWhileCurrent({ path: mapped, syscall: 'stat' }, assertCurrent, () =>
    realpath(mapped),
  );
  target.assertDestination(real);
  await assertClaimPhysicalDirectoryAsync(path.dirname(real), assertCurrent);
  target.assertEntry(await readClaimPhysicalStat(real, assertCurrent), found);
  return real;
}

/** Works like `resolveClaimTargetPath`, for code that may not wait. */
export function resolveClaimTargetPathSync(target: ClaimTarget): string {
  if (typeof target === 'string') {
    assertClaimPhysicalDirectory(target);
    return resolveClaimSourcePath(target);
  }
  assertClaimPhysicalDirectory(path.dirname(target.path));
  const mapped = resolveClaimSourcePath(target.path);
  const found = lstatSync(mapped, { throwIfNoEntry: target.isRequired === true });
  if (!found) return mapped;
  if (!found.isSymbolicLink()) {
    target.assertEntry(found);
    return mapped;
  }
  const real = realpathSync.native(mapped);
  target.assertDestination(real);
  assertClaimPhysicalDirectory(path.dirname(real));
  target.assertEntry(lstatSync(real), found);
  return real;
}

/** Throws unless the target is missing or a real directory. */
export async function assertClaimDirectoryTarget(
  target: ClaimTarget,
  assertCurrent: AssertCurrent,
  scheduler?: { recordTarget: (directory: string) => void },
): Promise<void> {
  const resolve = async (): Promise<string> =>
    typeof target === 'string' ? target : resolveClaimTargetPath(target, assertCurrent);
  const directory = await resolve();
  await assertClaimPhysicalDirectoryAsync(path.dirname(directory), assertCurrent);
  try {
    const found = await readClaimPhysicalStat(directory, assertCurrent);
    if (found.isSymbolicLink()) throw unsafeSourceError('CLAIM_SOURCE_ROOT_UNSAFE', directory);
    if (!found.isDirectory()) {
      const error = new IdentityClaimError('CLAIM_CHAT_WORKSPACE_UNSAFE_ENTRY');
      throw claimFilesystemFailure(error, directory, found);
    }
    scheduler?.recordTarget(directory);
    await assertClaimPhysicalDirectoryAsync(directory, assertCurrent);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
  // A link may have changed during the check.
  await resolve();
}

/** Returns the digest of a small file, or of where a link leads. Throws if the file changes meanwhile. */
export async function digestClaimTargetFile(
  file: string,
  assertCurrent: AssertCurrent,
): Promise<string> {
  await assertClaimPhysicalDirectoryAsync(path.dirname(file), assertCurrent);
  const before = await readClaimPhysicalStat(file, assertCurrent);
  if (before.isSymbolicLink()) return sha256Hex(await readLinkText(file, assertCurrent));
  if (!before.isFile() || before.nlink !== 1 || before.size > maxDigestedBytes) {
    throw claimFilesystemFailure(new IdentityClaimError('CLAIM_UNSAFE_FILE'), file, before);
  }
  const physical = await resolveClaimSourcePathAsync(file, assertCurrent);
  const content = await readBoundedFile(physical, maxDigestedBytes, assertCurrent);
  const after = await readClaimPhysicalStat(file, assertCurrent);
  const isSame = (['ino', 'dev', 'mtimeMs', 'size'] as const).every(
    (field) => before[field] === after[field],
  );
  if (!isSame) throw new IdentityClaimError('CLAIM_TARGET_CHANGED');
  return sha256Hex(content);
}

/** Returns where a link leads, as it was written. */
export function readLinkText(file: string, assertCurrent: AssertCurrent): Promise<string> {
  return readWhileCurrent(
    { path: file, syscall: 'readlink' },
    assertCurrent,
    async (assertWanted) => readlink(await resolveClaimSourcePathAsync(file, assertWanted)),
  );
}
