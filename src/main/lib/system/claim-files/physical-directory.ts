import { lstatSync, type Stats } from 'node:fs';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';

/** Throws if the directory or one of its ancestors is a link or a file. Missing levels are accepted. */
export function assertPhysicalDirectory(directory: string): void {
  for (const current of directoryAncestors(directory)) {
    const stat = lstatSync(current, { throwIfNoEntry: false });
    if (stat) assertDirectoryEntry(current, stat);
  }
}

export async function assertPhysicalDirectoryAsync(
  directory: string,
  readStat: (path: string) => Promise<Stats>,
): Promise<void> {
  for (const current of directoryAncestors(directory)) {
    try {
      assertDirectoryEntry(current, await readStat(current));
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
    }
  }
}

/** Returns the directory and its ancestors, ending with the file system root. */
function directoryAncestors(directory: string): string[] {
  const ancestors = [path.resolve(directory)];
  for (let parent = path.dirname(ancestors[0]!); parent !== ancestors.at(-1);) {
    ancestors.push(parent);
    parent = path.dirname(parent);
  }
  if (ancestors.length === 1) throw new Error('Isolation directory cannot be a filesystem root');
  return ancestors;
}

function assertDirectoryEntry(current: string, stat: Stats): void {
  if (stat.isSymbolicLink()) {
    throw new Error(`Isolation directory contains a symlink: ${current}`);
  }
  if (!stat.isDirectory()) throw new Error(`Isolation path is not a directory: ${current}`);
}
