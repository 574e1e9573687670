import { realpathSync } from 'node:fs';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

const ignoresCase = process.platform === 'win32' || process.platform === 'darwin';

/** The path without links, as far as it exists. */
export function physicalPath(file: string): string {
  const target = path.resolve(file);
  try {
    return realpathSync.native(target);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    return path.join(physicalPath(path.dirname(target)), path.basename(target));
  }
}

/** Equal for paths that the file system takes for the same. */
export function claimPathKey(file: string): string {
  const target = path.resolve(file);
  return ignoresCase ? target.normalize('NFC').toLowerCase() : target;
}

/** Whether the child is the parent or lies below it. */
export function isClaimPathWithin(parent: string, child: string): boolean {
  return isPathInside(claimPathKey(parent), claimPathKey(child));
}
