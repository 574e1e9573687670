import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

export function getVmSessionId(workspace: string): string {
  return sha256Hex(path.resolve(workspace)).slice(0, 16);
}

/** The workspace is mounted here, and each additional directory below it by its base name. */
export function getVmMountPath(workspace: string): string {
  return `/sessions/${getVmSessionId(workspace)}/mnt`;
}

/** Returns undefined for a path outside this workspace's mount, or an ambiguous one. */
export function translateVmToHost(
  vmPath: string,
  workspace: string,
  additionalDirectories: readonly string[] = [],
): string | undefined {
  const root = getVmMountPath(workspace);
  if (!`${vmPath}/`.startsWith(`${root}/`) || vmPath.includes('\\')) return undefined;
  const segments = vmPath.slice(root.length).split('/').filter(Boolean);
  if (segments.some((segment) => segment === '.' || segment === '..')) return undefined;
  const [directory, ...others] = findByName(additionalDirectories, segments[0]);
  if (others.length > 0) return undefined;
  return directory ? path.join(directory, ...segments.slice(1)) : path.join(workspace, ...segments);
}

/** Returns undefined for a path that is not mounted, or whose directory shares its name with another. */
export function translateHostToVm(
  hostPath: string,
  workspace: string,
  additionalDirectories: readonly string[] = [],
): string | undefined {
  const file = path.resolve(hostPath);
  const root = getVmMountPath(workspace);
  const below = (directory: string): string[] => path.relative(directory, file).split(path.sep);
  if (isPathInside(path.resolve(workspace), file))
    return path.posix.join(root, ...below(workspace));
  const [deepest] = additionalDirectories
    .filter((directory) => isPathInside(path.resolve(directory), file))
    .sort((a, b) => b.length - a.length);
  if (!deepest) return undefined;
  const name = path.basename(deepest);
  const isUnique = findByName(additionalDirectories, name).length === 1;
  return isUnique ? path.posix.join(root, name, ...below(deepest)) : undefined;
}

function findByName(directories: readonly string[], name: string | undefined): string[] {
  return directories.filter((directory) => path.basename(directory) === name);
}
