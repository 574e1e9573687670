import { realpathSync } from 'node:fs';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

/** Resolves the links in the part of the path that exists. */
export function physicalPath(file: string): string {
  const target = path.resolve(file);
  try {
    return realpathSync.native(target);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    return path.join(physicalPath(path.dirname(target)), path.basename(target));
  }
}

/** Returns a key that is equal for paths that the platform's file system treats as the same. */
export function claimPathKey(file: string, platform: string = process.platform): string {
  const target = path.resolve(file);
  const ignoresCase = platform === 'win32' || platform === 'darwin';
  return ignoresCase ? target.normalize('NFC').toLowerCase() : target;
}

/** Returns whether `child` is `parent` or lies below it. */
export function isClaimPathWithin(
  parent: string,
  child: string,
  platform: string = process.platform,
): boolean {
  return isPathInside(claimPathKey(parent, platform), claimPathKey(child, platform));
}
