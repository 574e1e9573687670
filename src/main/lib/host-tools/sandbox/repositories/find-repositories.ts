import { type Dirent, readdir } from 'node:fs';
import path from 'node:path';

/**
 * Returns the Git directories below the folders: every ".git", which a worktree or submodule has as a file, and every
 * folder that Git would take for a bare repository. Links are left out, because what they name is found by itself.
 */
export function findRepositories(folders: readonly string[]): Promise<string[]> {
  const found = new Set<string>();
  return new Promise((resolve) => {
    let pending = 1;
    const finishOne = (): void => {
      if (--pending === 0) resolve([...found]);
    };
    // Every command waits for this. With a promise for each of many thousand folders, it would take three times as long.
    const search = (folder: string): void => {
      pending++;
      readdir(folder, { withFileTypes: true }, (error, entries) => {
        // A folder that cannot be read, or has gone, is closed to commands as well.
        if (!error) visit(folder, entries);
        finishOne();
      });
    };
    const visit = (folder: string, entries: readonly Dirent[]): void => {
      if (isBareRepository(entries)) {
        found.add(folder);
        return;
      }
      for (const entry of entries) {
        if (entry.isSymbolicLink()) continue;
        if (isGitName(entry.name)) found.add(path.join(folder, entry.name));
        else if (entry.isDirectory()) search(path.join(folder, entry.name));
      }
    };
    folders.forEach(search);
    finishOne();
  });
}

/** Some file systems take ".GIT" for the same name. */
export function isGitName(name: string): boolean {
  return name.toLowerCase() === '.git';
}

function isBareRepository(entries: readonly Dirent[]): boolean {
  const has = (name: string): boolean => entries.some((entry) => entry.name === name);
  return has('HEAD') && ((has('objects') && has('refs')) || has('commondir'));
}
