import { type Dirent, readdir } from 'node:fs';
import path from 'node:path';

/**
 * Returns the Git directories below the folders: every ".git", which can also be a file or link that names one, and every
 * folder that Git would take for a bare repository. Folders that cannot be read count as well, for they may hide one.
 * Other links are left out, because what they name is found by itself.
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
        if (!error) visit(folder, entries);
        // Git can use a repository in a folder that cannot be listed, and its owner can open the folder again.
        else if (error.code === 'EACCES') found.add(folder);
        finishOne();
      });
    };
    const visit = (folder: string, entries: readonly Dirent[]): void => {
      if (isRepository(entries.map((entry) => entry.name))) {
        found.add(folder);
        return;
      }
      for (const entry of entries) {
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

/** Returns whether Git would take a folder with these names in it for a repository, whatever it is called. */
export function isRepository(names: readonly string[]): boolean {
  const has = (name: string): boolean => names.some((entry) => entry.toLowerCase() === name);
  return has('head') && ((has('objects') && has('refs')) || has('commondir'));
}
