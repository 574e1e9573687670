import { lstatSync, realpathSync, type BigIntStats } from 'node:fs';
import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import { CodedError, errorCode, type ErrorCode } from '#shared/errors.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { assertPhysicalDirectory, assertPhysicalDirectoryAsync } from './physical-directory.ts';

/** Where a linked root really lies, and which directory that was when the process first saw it. */
export type ClaimSourceRootBinding = Readonly<{
  logical: string;
  physical: string;
  device: string;
  inode: string;
}>;

/** Throws the caller's own error as soon as its work is no longer wanted. */
export type AssertCurrent = () => void;

const bindings = new Map<string, { binding: ClaimSourceRootBinding; isAliased: boolean }>();

/**
 * Remembers for the life of the process where this root lies. Answers the binding when a link leads there,
 * and null for a plain directory or one that does not exist yet.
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
  const physical = failingWith('CLAIM_SOURCE_ROOT_UNAVAILABLE', () => {
    try {
      return realpathSync.native(logical);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
      assertPhysicalDirectory(logical);
      return null;
    }
  });
  if (physical === null) return null;
  failingWith('CLAIM_SOURCE_ROOT_INVALID', () => assertPhysicalDirectory(physical));
  const identity = directoryIdentity(lstatSync(physical, { bigint: true }));
  const binding = Object.freeze({ logical, physical, ...identity });
  const isAliased = physical !== logical && !isPhysicalDirectory(logical);
  bindings.set(logical, { binding, isAliased });
  return isAliased ? binding : null;
}

export function assertClaimSourceRootBinding(binding: ClaimSourceRootBinding): void {
  failingWith('CLAIM_SOURCE_ROOT_CHANGED', () => {
    assertSame(realpathSync.native(binding.logical), binding.physical);
    assertPhysicalDirectory(binding.physical);
    assertSameDirectory(binding, lstatSync(binding.physical, { bigint: true }));
  });
}

/** The path as it is without the link of its root; other paths stay as they are. */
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

/** Like `assertPhysicalDirectory`, but the links that lead to the bound roots are known and allowed. */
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

function failingWith<Result>(code: ErrorCode, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    throw new CodedError(code, { cause: error });
  }
}
