import { posix } from 'node:path';

export interface ProtectedRoot {
  rootId: string;
  /** The directory on the host. */
  source: string;
  /** All paths here are relative to the root; the empty path stands for the root itself. */
  permissions?: {
    sensitivePaths: string[];
    grants: { path: string; access: string; trash: boolean; objectType: 'directory' | 'file' }[];
  };
}

/** Returns the host path that the protected file system may move to the trash, or undefined to refuse. */
export function resolveProtectedTarget(
  protectedRoots: readonly ProtectedRoot[],
  { rootId, relativePath }: { rootId: string; relativePath: string },
): { root: ProtectedRoot; target: string } | undefined {
  const root = protectedRoots.find((known) => known.rootId === rootId);
  if (!root || posix.isAbsolute(relativePath) || relativePath.includes('\0')) return undefined;
  const relative = posix.normalize(relativePath).replace(/\/$/, '');
  if (relative === '.' || relative === '..' || relative.startsWith('../')) return undefined;
  if (root.permissions && !mayTrash(root.permissions, relative)) return undefined;
  return { root, target: posix.resolve(root.source, relative) };
}

function mayTrash(
  { sensitivePaths, grants }: NonNullable<ProtectedRoot['permissions']>,
  file: string,
): boolean {
  if (sensitivePaths.some((entry) => contains(entry, file) || contains(file, entry))) return false;
  return grants.some(
    ({ path, access, trash, objectType }) =>
      access === 'readwrite' &&
      trash &&
      (objectType === 'directory' ? contains(path, file) : path === file),
  );
}

function contains(outer: string, inner: string): boolean {
  return outer === '' || inner === outer || inner.startsWith(`${outer}/`);
}
