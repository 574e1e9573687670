import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';

/**
 * Returns the Git directories below the folders: every ".git", which a worktree or submodule has as a file, and every
 * folder that Git would take for a bare repository. Links are left out, because what they name is found by itself.
 */
export async function findRepositories(folders: readonly string[]): Promise<string[]> {
  const found = await Promise.all(folders.map((folder) => searchFolder(folder)));
  return [...new Set(found.flat())];
}

async function searchFolder(folder: string): Promise<string[]> {
  // A folder that cannot be read, or has gone, is closed to commands as well.
  const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
  const found = await Promise.all(
    entries.map(async (entry) => {
      const file = path.join(folder, entry.name);
      if (isGitName(entry.name)) return entry.isSymbolicLink() ? [] : [file];
      return entry.isDirectory() ? searchFolder(file) : [];
    }),
  );
  return isBareRepository(entries) ? [folder] : found.flat();
}

/** Some file systems take ".GIT" for the same name. */
export function isGitName(name: string): boolean {
  return name.toLowerCase() === '.git';
}

function isBareRepository(entries: readonly Dirent[]): boolean {
  const names = new Set(entries.map(({ name }) => name));
  return (
    names.has('HEAD') && ((names.has('objects') && names.has('refs')) || names.has('commondir'))
  );
}
