import { lstat, opendir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isPathInside } from '#platform/system/path-inside.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

export type SafeDeleteCode =
  | 'PATH_NOT_FOUND'
  | 'DANGEROUS_DELETE_TARGET'
  | 'OBJECT_IDENTITY_CHANGED';

/** Why nothing is deleted; `reason` says it in words for the agent. */
export class HostSafeDeleteError extends CodedError {
  readonly reason: string;

  constructor(code: SafeDeleteCode, reason: string) {
    super(code);
    this.reason = reason;
  }
}

/** By which a file is recognised, also after something else has taken its place. */
interface ObjectIdentity {
  device: string;
  inode: string;
  ctimeNs: string;
  objectType: 'file' | 'directory';
}

/** What the path stood for when the deletion was asked for. */
export interface DeleteTarget {
  path: string;
  identity: ObjectIdentity;
}

export async function resolveDeleteTarget(file: string): Promise<DeleteTarget> {
  const target = await resolvePathWithoutFollowingFinalLink(file);
  await assertSafeTarget(target);
  return { path: target, identity: await readIdentity(target) };
}

/** The real place of the entry itself: a link is deleted, never what it leads to. */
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

/** Refuses what takes the user's whole home or disk along. */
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

/** Call it right before the deletion: while the user decided, something else may have taken the place. */
export async function assertExpectedIdentity({
  path: target,
  identity,
}: DeleteTarget): Promise<void> {
  const current = await readIdentity(target).catch(() => undefined);
  if (isDeepStrictEqual(current, identity)) return;
  const reason = `Safe delete target identity changed before trash: ${target}`;
  throw new HostSafeDeleteError('OBJECT_IDENTITY_CHANGED', reason);
}

async function readIdentity(target: string): Promise<ObjectIdentity> {
  const facts = await lstat(target, { bigint: true });
  return {
    device: String(facts.dev),
    inode: String(facts.ino),
    ctimeNs: String(facts.ctimeNs),
    objectType: facts.isDirectory() ? 'directory' : 'file',
  };
}

/** How many files and folders go with the targets; counting ends at the limit. */
export async function countDeleteImpact(
  targets: readonly string[],
  limit: number,
  signal: AbortSignal,
): Promise<number> {
  let count = 0;
  const visit = async (target: string): Promise<void> => {
    signal.throwIfAborted();
    count += 1;
    if (count >= limit || !(await lstat(target)).isDirectory()) return;
    for await (const entry of await opendir(target)) {
      await visit(path.join(target, entry.name));
      if (count >= limit) return;
    }
  };
  for (const target of targets) {
    if (count < limit) await visit(target);
  }
  return count;
}
