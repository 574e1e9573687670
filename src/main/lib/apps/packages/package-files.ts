import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { AppStructureError } from '#shared/apps/structure.ts';

/** Returns the real path of an installed package. Throws if a link stands in its place. */
export async function resolveTrustedPackageRoot(
  packageRoot: string,
  owner = 'Activation source',
): Promise<string> {
  if (!path.isAbsolute(packageRoot)) {
    throw new AppStructureError(`${owner} packageRoot must be an absolute path`);
  }
  const stats = await lstat(packageRoot).catch(() => undefined);
  if (!stats?.isDirectory()) {
    throw new AppStructureError(`${owner} packageRoot must be a plain directory`);
  }
  return realpath(packageRoot);
}

/** Returns the real path of a file that a manifest declares. The label names the key that declares it. */
export async function resolveTrustedBundle(
  packageRoot: string,
  relativePath: string,
  label: string,
): Promise<string> {
  if (!relativePath || path.isAbsolute(relativePath)) {
    throw new AppStructureError(`${label} must be a relative path`);
  }
  const file = path.resolve(packageRoot, relativePath);
  if (file === path.resolve(packageRoot) || !isPathInside(packageRoot, file)) {
    throw new AppStructureError(`${label} must stay inside packageRoot`);
  }
  const stats = await lstat(file).catch(() => undefined);
  if (!stats?.isFile()) throw new AppStructureError(`${label} must resolve to a plain file`);
  const realFile = await realpath(file);
  if (isPathInside(await realpath(packageRoot), realFile)) return realFile;
  throw new AppStructureError(`${label} escapes packageRoot`);
}
