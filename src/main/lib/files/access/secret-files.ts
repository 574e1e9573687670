import { realpath } from 'node:fs/promises';
import {
  getChatWorkspacePath,
  getDevizovevDir,
  getDeviceUserDataDir,
} from '#main/lib/data/paths/path-manager.ts';
import { isSensitivePath } from '#main/lib/data/workspaces/authorize-path.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

interface Places {
  secret: string[];
  /** Open although they lie in a secret place. */
  workspaces: string[];
}

/**
 * Whether the real path leads to credentials or to the application's own data. No page may read those, not
 * even where a conversation works in a folder around them. Runs as the identity whose workspaces are open.
 */
export async function isSecretFile(file: string, places = findPlaces()): Promise<boolean> {
  if (isSensitivePath(file)) return true;
  return (await isInsideOne(places.secret, file)) && !(await isInsideOne(places.workspaces, file));
}

function findPlaces(): Places {
  return {
    secret: [getDevizovevDir(), getDeviceUserDataDir()],
    workspaces: [getChatWorkspacePath()],
  };
}

async function isInsideOne(roots: string[], file: string): Promise<boolean> {
  const real = await Promise.all(roots.map((root) => realpath(root).catch(() => root)));
  return real.some((root) => isPathInside(root, file));
}
