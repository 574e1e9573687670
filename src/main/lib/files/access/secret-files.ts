import { realpath } from 'node:fs/promises';
import {
  getChatWorkspacePath,
  getDevizovevDir,
  getDeviceUserDataDir,
  getReferenceKitsPath,
} from '#main/lib/data/paths/path-manager.ts';
import { isSensitivePath } from '#main/lib/data/workspaces/authorize-path.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

interface Directories {
  secret: string[];
  /** These directories are readable although they lie inside a secret one. */
  workspaces: string[];
}

/**
 * Returns whether a real path leads to credentials or to the application's own data. Pages must not read those,
 * even if a conversation works in a folder that contains them. Requires an identity scope.
 */
export async function isSecretFile(
  file: string,
  directories = findDirectories(),
): Promise<boolean> {
  if (isSensitivePath(file)) return true;
  return (
    (await isInsideOne(directories.secret, file)) &&
    !(await isInsideOne(directories.workspaces, file))
  );
}

function findDirectories(): Directories {
  return {
    secret: [getDevizovevDir(), getDeviceUserDataDir()],
    workspaces: [getChatWorkspacePath(), getReferenceKitsPath()],
  };
}

async function isInsideOne(roots: string[], file: string): Promise<boolean> {
  const real = await Promise.all(roots.map((root) => realpath(root).catch(() => root)));
  return real.some((root) => isPathInside(root, file));
}
