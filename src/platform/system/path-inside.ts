import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import { CodedError, errorCode } from '#shared/errors.ts';

/** Returns whether the path is the root or lies below it. Does not resolve links. */
export function isPathInside(root: string, target: string): boolean {
  const relative = path.relative(root, target);
  return relative === '' || (!isOutwards(relative) && !path.isAbsolute(relative));
}

/**
 * Drops the folders that lie inside another one. Whoever may write to the outer one could replace them by links, so they
 * must not be resolved on their own.
 */
export function withoutNested(folders: readonly string[]): string[] {
  return folders.filter(
    (folder) => !folders.some((other) => other !== folder && isPathInside(other, folder)),
  );
}

/**
 * Returns the absolute path of `relative` below the root; the target need not exist. Throws if "..", an absolute
 * path or a link on the way could lead out of the root.
 */
export async function resolveInside(root: string, relative: string): Promise<string> {
  const realRoot = await realpath(root);
  const target = path.resolve(realRoot, relative);
  if (relative.includes('\0') || !isPathInside(realRoot, target)) throw outside(relative);
  let current = realRoot;
  for (const segment of path.relative(realRoot, target).split(path.sep).filter(Boolean)) {
    current = path.join(current, segment);
    try {
      if ((await lstat(current)).isSymbolicLink()) throw outside(relative);
    } catch (error) {
      if (errorCode(error) === 'ENOENT') break;
      throw error;
    }
  }
  return target;
}

function isOutwards(relative: string): boolean {
  return relative === '..' || relative.startsWith(`..${path.sep}`);
}

function outside(relative: string): CodedError {
  return new CodedError('PATH_OUTSIDE_ROOT', { details: { kind: 'path', path: relative } });
}
