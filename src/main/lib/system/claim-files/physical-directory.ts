import { lstatSync, type Stats } from 'node:fs';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';

/** Refuses a directory that is, or lies below, a link or a file. What does not exist yet may become one. */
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

/** The directory itself first, the root of the file system last. */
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
