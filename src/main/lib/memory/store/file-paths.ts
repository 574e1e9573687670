import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { getIdentitySdkDataDir } from '#main/lib/data/paths/path-manager.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorCode } from '#shared/errors.ts';
import { isRolloutMemoryFile } from '#shared/memory/memory-files.ts';
import { AwarenessIdentityContext } from './identity-context.ts';

/** A file of an agent, in the one directory where it belongs. */
export interface EditableAwarenessFile {
  root: string;
  /** Uses "/" as the separator. */
  relative: string;
  resolved: string;
}

/**
 * Finds the file that a path means. Memory files belong to `localMemoryDir` and all others to `awarenessDir`. Throws
 * if an absolute path names the file in the other directory, or if the file belongs to the cloud memory.
 */
export function resolveEditableAwarenessFile(
  file: string,
  awarenessDir: string,
  localMemoryDir: string,
): EditableAwarenessFile {
  const isAbsolute = path.isAbsolute(file);
  const isLocal = isAbsolute && file.startsWith(localMemoryDir + path.sep);
  const base = isLocal ? localMemoryDir : awarenessDir;
  const relative = path.relative(base, path.resolve(base, file)).split(path.sep).join('/');
  if (relative.split('/').includes('.cloud-memory')) throw new Error('Memory source changed');
  const root = isRolloutMemoryFile(relative) ? localMemoryDir : awarenessDir;
  const resolved = path.join(root, relative);
  if (isAbsolute && file !== resolved) throw new Error('Memory source changed');
  return { root, relative, resolved };
}

/** Returns the directory with the links above it resolved. Throws if a link leads it to other data. */
export async function getCanonicalAwarenessDir(
  directory: string,
  { isIdentityMode } = new AwarenessIdentityContext(),
): Promise<string> {
  const home = getIdentitySdkDataDir();
  const realHome = await resolveAwarenessPathForCreation(home);
  const expected = path.join(realHome, path.relative(home, directory));
  if (isIdentityMode) return expected;
  const parent = await resolveAwarenessPathForCreation(path.dirname(directory));
  const isElsewhere = parent !== path.dirname(expected);
  if (isElsewhere && (isPathInside(realHome, parent) || isPathInside(parent, realHome))) {
    throw new Error('Symlink target outside awareness directory');
  }
  return path.join(parent, path.basename(directory));
}

/** Returns the real path that a save may write. Throws if a link leads out of the root. */
export async function resolveAwarenessFileWriteTarget(
  root: string,
  resolved: string,
): Promise<string> {
  const canonicalRoot = await getCanonicalAwarenessDir(root);
  const parent = await resolveAwarenessPathForCreation(path.dirname(resolved));
  assertAwarenessTargetWithin(canonicalRoot, parent);
  const target = path.join(parent, path.basename(resolved));
  assertAwarenessTargetWithin(canonicalRoot, await resolveAwarenessPathForCreation(target));
  return target;
}

export function assertAwarenessTargetWithin(root: string, target: string): void {
  if (!isPathInside(root, target)) throw new Error('Path outside awareness directory');
}

/** Returns the real location of a path whose last segments may not exist yet. */
async function resolveAwarenessPathForCreation(file: string): Promise<string> {
  try {
    return await realpath(file);
  } catch (error) {
    const parent = path.dirname(file);
    if (errorCode(error) !== 'ENOENT' || parent === file) throw error;
    return path.join(await resolveAwarenessPathForCreation(parent), path.basename(file));
  }
}
