import type { Dirent } from 'node:fs';
import { readdir, realpath, stat } from 'node:fs/promises';
import path from 'node:path';

/** Lists a folder by name. One that is missing or cannot be read has no entries. */
export async function listEntries(directory: string): Promise<Dirent[]> {
  const entries = await readdir(directory, { withFileTypes: true }).catch((): Dirent[] => []);
  return entries.toSorted((a, b) => (a.name < b.name ? -1 : 1));
}

/** Returns the folder without links on its path, or undefined if there is no such folder. */
export async function resolvePhysicalDirectory(directory: string): Promise<string | undefined> {
  try {
    const resolved = await realpath(directory);
    return (await stat(resolved)).isDirectory() ? resolved : undefined;
  } catch {
    return undefined;
  }
}

/** Returns when one of the files was last written, or 0 if there is none. */
export async function latestWrite(...files: readonly string[]): Promise<number> {
  const times = await Promise.all(
    files.map((file) =>
      stat(file).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      ),
    ),
  );
  return Math.max(0, ...times);
}

/** Returns whether `target` lies below the folder, and is not the folder itself. */
export function isInsideDirectory(directory: string, target: string): boolean {
  const relative = path.relative(directory, target);
  return relative !== '' && !path.isAbsolute(relative) && relative.split(path.sep)[0] !== '..';
}
