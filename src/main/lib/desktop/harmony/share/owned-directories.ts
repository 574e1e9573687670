import { rm } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Returns whether a transfer's id can name a directory directly below another one. */
export function isPlainFileName(name: string): boolean {
  return name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name);
}

/** Deletes a directory, but only below the given root. Never throws. */
export async function removeOwnedDirectory(
  directory: string,
  ownerRoot: string | undefined,
  log: Pick<CategoryLogger, 'warn'>,
): Promise<void> {
  const target = path.resolve(directory);
  const root = ownerRoot && path.resolve(ownerRoot);
  if (!root || target === root || !isPathInside(root, target)) {
    log.warn('Refused to remove a Harmony Share directory outside its owner root', { directory });
    return;
  }
  try {
    await rm(target, { recursive: true, force: true });
  } catch (error) {
    const data = { directory, error: errorMessage(error) };
    log.warn('Failed to remove Harmony Share temporary directory', data);
  }
}
