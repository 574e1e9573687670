import { existsSync, lstatSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { VZX_PROTECTED_WORKSPACE_METADATA_NAMES } from '../build-policy.ts';
import { attempt, listAncestors } from '../file-checks.ts';
import {
  isDirectory,
  normalizeVzxSeatbeltReadableRoot,
  normalizeVzxSeatbeltWritableRoot,
} from './seatbelt-paths.ts';
import type { WriteRoot } from './seatbelt-profile.ts';

const VZX_MANAGED_SYSTEM_PATHS = [
  '/System',
  '/bin',
  '/sbin',
  '/usr/bin',
  '/usr/lib',
  '/usr/libexec',
  '/usr/sbin',
  '/dev',
];
const VZX_MANAGED_DEVICE_SUBDIRECTORIES = ['bin', 'vzx'];
const VZX_MANAGED_DATA_SUBDIRECTORIES = ['bin', 'package-cache', 'sandbox-runtime'];

export interface ProductDirectories {
  data: string;
  device: string;
}

/** Returns the protected entries of the write roots, with the git directories that they point to. */
export function listProtectedEntries(
  writeRoots: readonly WriteRoot[],
  explicitCapabilities: readonly string[],
): string[] {
  const isProtected = (entry: string): boolean => !explicitCapabilities.includes(entry);
  return writeRoots
    .filter(({ match }) => match === 'subpath')
    .flatMap((root) => root.protectedMetadataNames.map((name) => path.join(root.path, name)))
    .filter((entry) => isProtected(entry) && existsSync(entry))
    .flatMap((entry) => {
      const target =
        path.basename(entry) === '.git' ? resolveVzxGitDirectoryPointer(entry) : undefined;
      return target && isProtected(target) ? [entry, target] : [entry];
    });
}

/** Returns the directories that must stay in place, because moving one would take a protected entry along. */
export function collectProtectedDirectoryAnchors(
  writeRoots: readonly WriteRoot[],
  explicitCapabilities: readonly string[],
): string[] {
  const anchors = listProtectedEntries(writeRoots, explicitCapabilities)
    .flatMap((entry) =>
      [...listAncestors(entry), ...(isDirectory(entry) ? [entry] : [])].toReversed(),
    )
    .filter((directory) => writeRoots.some((root) => isPathInside(root.path, directory)));
  return [...new Set(anchors)];
}

function resolveVzxGitDirectoryPointer(file: string): string | undefined {
  return attempt(() => {
    const stats = lstatSync(file);
    if (!stats.isFile() || stats.size > 65_536) return undefined;
    const [line = ''] = readFileSync(file, 'utf8').split('\n', 1);
    const name = /^gitdir:(.+)$/.exec(line.trim())?.[1]?.trim();
    return name && normalizeVzxSeatbeltReadableRoot(path.resolve(path.dirname(file), name));
  });
}

/** Returns whether the path is a protected entry directly inside one of the writable directories. */
export function isVzxSeatbeltCreatableProtectedMetadataPath(
  file: string,
  writeRootPaths: readonly string[],
): boolean {
  if (!hasProtectedName(file)) return false;
  const parent = attempt(() => normalizeVzxSeatbeltReadableRoot(path.dirname(file)));
  return writeRootPaths
    .map((root) => attempt(() => normalizeVzxSeatbeltWritableRoot(root)))
    .some((root) => root?.match === 'subpath' && root.path === parent);
}

/** Returns whether a missing path may become a write root: its parent must be a real directory. */
export function isVzxSeatbeltCreatableDirectoryPath(file: string): boolean {
  if (existsSync(file) || hasProtectedName(file)) return false;
  const root = attempt(() => normalizeVzxSeatbeltWritableRoot(file));
  const parent = attempt(() => normalizeVzxSeatbeltReadableRoot(path.dirname(file)));
  return !!root && parent === path.dirname(root.path) && parent !== '/' && isDirectory(parent);
}

/** Returns whether the product, and not an approval, decides about access to the path. */
export function isVzxSeatbeltManagedAuthorizationPath(
  file: string,
  { data, device }: ProductDirectories,
): boolean {
  const target = path.resolve(file);
  const managed = [
    ...VZX_MANAGED_SYSTEM_PATHS,
    ...VZX_MANAGED_DEVICE_SUBDIRECTORIES.map((name) => path.join(device, name)),
    ...VZX_MANAGED_DATA_SUBDIRECTORIES.map((name) => path.join(data, name)),
  ];
  return target === data || target === device || managed.some((root) => isPathInside(root, target));
}

function hasProtectedName(file: string): boolean {
  return VZX_PROTECTED_WORKSPACE_METADATA_NAMES.includes(path.basename(file));
}
