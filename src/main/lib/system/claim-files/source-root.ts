import { lstatSync, realpathSync, type BigIntStats } from 'node:fs';
import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import { CodedError, errorCode, type ErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { assertPhysicalDirectory, assertPhysicalDirectoryAsync } from './physical-directory.ts';

/** Records the real path, device and inode of a linked root when the process first saw it. */
export type ClaimSourceRootBinding = Readonly<{
  logical: string;
  physical: string;
  device: string;
  inode: string;
}>;

/** Throws the caller's own error once its operation is no longer wanted. */
export type AssertCurrent = () => void;

const bindings = new Map<string, { binding: ClaimSourceRootBinding; isAliased: boolean }>();

/**
 * Pins the real location of a root for the life of the process. Returns the binding if the root is reached
 * through a link, and null for a plain or missing directory.
 */
export function bindClaimSourceRoot(directory: string): ClaimSourceRootBinding | null {
  const logical = path.resolve(directory);
  if (!path.isAbsolute(directory) || logical === path.parse(logical).root) {
    throw new CodedError('CLAIM_SOURCE_ROOT_INVALID');
  }
  const known = bindings.get(logical);
  if (known) {
    assertClaimSourceRootBinding(known.binding);
    return known.isAliased ? known.binding : null;
  }
  const physical = withErrorCode('CLAIM_SOURCE_ROOT_UNAVAILABLE', () => {
    try {
      return realpathSync.native(logical);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
      assertPhysicalDirectory(logical);
      return null;
    }
  });
  if (physical === null) return null;
  withErrorCode('CLAIM_SOURCE_ROOT_INVALID', () => assertPhysicalDirectory(physical));
  const identity = directoryIdentity(lstatSync(physical, { bigint: true }));
  const binding = Object.freeze({ logical, physical, ...identity });
  const isAliased = physical !== logical && !isPhysicalDirectory(logical);
  bindings.set(logical, { binding, isAliased });
  return isAliased ? binding : null;
}

export function assertClaimSourceRootBinding(binding: ClaimSourceRootBinding): void {
  withErrorCode('CLAIM_SOURCE_ROOT_CHANGED', () => {
    assertSame(realpathSync.native(binding.logical), binding.physical);
    assertPhysicalDirectory(binding.physical);
    assertSameDirectory(binding, lstatSync(binding.physical, { bigint: true }));
  });
}

/**
 * Returns whether a stored record names the same two paths as the binding. Device and inode may differ, for
 * example after a restore from a backup.
 */
export function matchesClaimSourceRootLocation(
  value: unknown,
  binding: ClaimSourceRootBinding | null,
): boolean {
  if (!binding || !isRecord(value)) return false;
  const { device, inode } = value;
  if (typeof device !== 'string' || typeof inode !== 'string') return false;
  return JSON.stringify(value) === JSON.stringify({ ...binding, device, inode });
}

/** Replaces a bound root at the start of the path by its real path. Returns other paths unchanged. */
export function resolveClaimSourcePath(file: string): string {
  const selected = selectSourceRoot(file);
  if (!selected) return file;
  assertClaimSourceRootBinding(selected.binding);
  return path.join(selected.binding.physical, selected.suffix);
}

export async function resolveClaimSourcePathAsync(
  file: string,
  assertCurrent: AssertCurrent,
): Promise<string> {
  const selected = selectSourceRoot(file);
  if (!selected) return file;
  const { binding, suffix } = selected;
  try {
    assertCurrent();
    assertSame(await realpath(binding.logical), binding.physical);
    await assertPhysicalDirectoryAsync(binding.physical, (current) => {
      assertCurrent();
      return lstat(current);
    });
    assertSameDirectory(binding, await lstat(binding.physical, { bigint: true }));
    assertCurrent();
  } catch (error) {
    assertCurrent();
    throw new CodedError('CLAIM_SOURCE_ROOT_CHANGED', { cause: error });
  }
  return path.join(binding.physical, suffix);
}

/** Works like `assertPhysicalDirectory`, but accepts the links that lead to bound roots. */
export function assertClaimPhysicalDirectory(directory: string): void {
  assertPhysicalDirectory(resolveClaimSourcePath(directory));
}

function selectSourceRoot(
  file: string,
): { binding: ClaimSourceRootBinding; suffix: string } | undefined {
  const target = path.resolve(file);
  let selected: ClaimSourceRootBinding | undefined;
  for (const { binding, isAliased } of bindings.values()) {
    if (!isAliased || !isPathInside(binding.logical, target)) continue;
    if (!selected || binding.logical.length > selected.logical.length) selected = binding;
  }
  return selected && { binding: selected, suffix: path.relative(selected.logical, target) };
}

function directoryIdentity(stat: BigIntStats): { device: string; inode: string } {
  return { device: String(stat.dev), inode: String(stat.ino) };
}

function assertSameDirectory(binding: ClaimSourceRootBinding, stat: BigIntStats): void {
  const { device, inode } = directoryIdentity(stat);
  assertSame(device, binding.device);
  assertSame(inode, binding.inode);
}

function assertSame(found: string, expected: string): void {
  if (found !== expected) throw new Error(`Expected ${expected} but found ${found}`);
}

function isPhysicalDirectory(directory: string): boolean {
  try {
    assertPhysicalDirectory(directory);
    return true;
  } catch {
    return false;
  }
}

function withErrorCode<Result>(code: ErrorCode, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    throw new CodedError(code, { cause: error });
  }
}
