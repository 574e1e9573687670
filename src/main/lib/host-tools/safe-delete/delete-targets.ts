import { lstat, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isPathInside } from '#platform/system/path-inside.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

export type SafeDeleteCode =
  | 'PATH_NOT_FOUND'
  | 'DANGEROUS_DELETE_TARGET'
  | 'OBJECT_IDENTITY_CHANGED';

/** Reports a refused deletion. `reason` is the text for the agent. */
export class HostSafeDeleteError extends CodedError {
  readonly reason: string;

  constructor(code: SafeDeleteCode, reason: string) {
    super(code);
    this.reason = reason;
  }
}

/** Identifies a file, so that a replacement at the same path is detected. */
export interface ObjectIdentity {
  device: string;
  inode: string;
  ctimeNs: string;
  objectType: 'file' | 'directory';
}

/** Records what a path referred to when its deletion was requested. */
export interface DeleteTarget {
  path: string;
  identity: ObjectIdentity;
}

export async function resolveDeleteTarget(file: string): Promise<DeleteTarget> {
  const target = await resolvePathWithoutFollowingFinalLink(file);
  await assertSafeTarget(target);
  return { path: target, identity: await readIdentity(target) };
}

/** Resolves the parent folders but not the last component, so that a link is deleted rather than its target. */
export async function resolvePathWithoutFollowingFinalLink(
  file: string,
  baseDirectory = '/',
): Promise<string> {
  const asked = path.resolve(baseDirectory, file);
  try {
    await lstat(asked);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    throw new HostSafeDeleteError('PATH_NOT_FOUND', `Path does not exist: ${asked}`);
  }
  return path.join(await realpath(path.dirname(asked)), path.basename(asked));
}

/** Throws for a file system root, the home directory or one of its ancestors. */
export async function assertSafeTarget(target: string, homeDirectory = homedir()): Promise<void> {
  if (target === path.parse(target).root) {
    const reason = 'Deleting a filesystem root is not allowed';
    throw new HostSafeDeleteError('DANGEROUS_DELETE_TARGET', reason);
  }
  const home = await realpath(homeDirectory).catch(() => path.resolve(homeDirectory));
  if (isPathInside(target, home)) {
    const reason = 'Deleting a user-profile root or its ancestor is not allowed';
    throw new HostSafeDeleteError('DANGEROUS_DELETE_TARGET', reason);
  }
}

/** Throws if the target, which can also be reached by `pinned`, was replaced. Call it immediately before the deletion. */
export async function assertExpectedIdentity(
  { path: target, identity }: DeleteTarget,
  pinned = target,
): Promise<void> {
  const current = await readIdentity(pinned).catch(() => undefined);
  if (isDeepStrictEqual(current, identity)) return;
  const reason = `Safe delete target identity changed before trash: ${target}`;
  throw new HostSafeDeleteError('OBJECT_IDENTITY_CHANGED', reason);
}

async function readIdentity(target: string): Promise<ObjectIdentity> {
  const stats = await lstat(target, { bigint: true });
  return {
    device: String(stats.dev),
    inode: String(stats.ino),
    ctimeNs: String(stats.ctimeNs),
    objectType: stats.isDirectory() ? 'directory' : 'file',
  };
}
