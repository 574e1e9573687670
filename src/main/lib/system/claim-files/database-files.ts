import { lstatSync } from 'node:fs';
import { assertClaimPhysicalDirectory } from './source-root.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';

/**
 * Throws if a database file, or one of SQLite's companion files, is a link or has a second hard link. Missing
 * files are accepted.
 */
export function assertDatabaseFilePaths(userData: string): void {
  assertClaimPhysicalDirectory(PathManager.dataDirectory(userData));
  for (const location of [
    PathManager.selectiveDatabase(userData),
    PathManager.identityDatabase(userData),
  ]) {
    for (const suffix of ['', '-wal', '-shm']) assertUnsharedFile(location.path + suffix);
  }
}

function assertUnsharedFile(file: string): void {
  const stat = lstatSync(file, { throwIfNoEntry: false });
  if (!stat) return;
  if (stat.isSymbolicLink()) throw new Error(`Isolated database cannot be a symlink: ${file}`);
  if (!stat.isFile() || stat.nlink > 1) {
    throw new Error(`Isolated database must be an unshared regular file: ${file}`);
  }
}
