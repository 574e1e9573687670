import { lstatSync } from 'node:fs';
import { assertClaimPhysicalDirectory } from '#main/lib/system/claim-files/source-root.ts';
import { dataDirectory, identityDatabase, selectiveDatabase } from './data-locations.ts';

/**
 * Refuses to go on where a database of this directory, or a file that SQLite keeps beside it, can be reached
 * or replaced through another name. Missing files are fine.
 */
export function assertDatabaseFilePaths(userData: string): void {
  assertClaimPhysicalDirectory(dataDirectory(userData));
  for (const location of [selectiveDatabase(userData), identityDatabase(userData)]) {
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
