import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorCode } from '#shared/errors.ts';

/** What is in a target tree already. All paths are relative and use "/". */
export interface OccupiedPaths {
  readonly files: Set<string>;
  /** The directories that hold the files. */
  readonly parents: Set<string>;
}

interface PlacedEntry {
  relativePath: string;
  /** Where the entry would have gone, if that place was taken. */
  sourceRelativePath?: string;
}

const preservedDirectory = '.migration-preserved';

/**
 * Gives an entry a place that no other one has, and registers it there. A conflicting name gets a number. `isPreserved`
 * selects the entries that are kept apart instead, because the application would use them at their usual place.
 */
export function allocateClaimRelativePath<Entry extends PlacedEntry>(
  entry: Entry,
  occupied: OccupiedPaths,
  isPreserved: (relativePath: string) => boolean = () => false,
): Entry {
  const wanted = path.posix.normalize(entry.relativePath);
  let relativePath = wanted;
  if (findConflict(wanted, occupied) !== -1 && isPreserved(wanted)) {
    relativePath = `${preservedDirectory}/${wanted}`;
  }
  for (let conflict; (conflict = findConflict(relativePath, occupied)) !== -1;) {
    const segments = relativePath.split('/');
    const withNumber = (number: number): string =>
      segments.with(conflict, `${segments[conflict]}.${number}`).join('/');
    let number = 1;
    while (findConflict(withNumber(number), occupied) !== -1) number += 1;
    relativePath = withNumber(number);
  }
  occupied.files.add(relativePath);
  for (const parent of parentsOf(relativePath)) occupied.parents.add(parent);
  if (relativePath === entry.relativePath) return entry;
  return {
    ...entry,
    relativePath,
    sourceRelativePath: entry.sourceRelativePath ?? entry.relativePath,
  };
}

/** Returns the index of the first segment that is taken, or -1. */
function findConflict(relativePath: string, { files, parents }: OccupiedPaths): number {
  const directories = parentsOf(relativePath);
  const blocked = directories.findIndex((directory) => files.has(directory));
  if (blocked !== -1) return blocked;
  return files.has(relativePath) || parents.has(relativePath) ? directories.length : -1;
}

function parentsOf(relativePath: string): string[] {
  const segments = relativePath.split('/');
  return segments.slice(1).map((_, index) => segments.slice(0, index + 1).join('/'));
}

const readCalls = ['lstat', 'stat', 'scandir', 'opendir', 'open', 'read', 'readlink', 'realpath'];
/** What applications store, in the shared layout and in that of an identity. */
const changingAppData =
  /^(?:identities\/[^/]+\/[^/]+\/)?app-data\/[^/]+\/(?:data|files|cache)(?:\/|$)/;

/** Returns whether an entry is missing only because a running application has removed it meanwhile. */
export function isToleratedAppDataRace(file: string, root: string, error: unknown): boolean {
  const { syscall, path: missing } = error as { syscall?: unknown; path?: unknown };
  if (errorCode(error) !== 'ENOENT' || typeof missing !== 'string') return false;
  const isChanging = (target: string): boolean =>
    changingAppData.test(path.relative(root, target).split(path.sep).join('/'));
  return (
    readCalls.includes(String(syscall)) &&
    [file, missing].every(isChanging) &&
    isPathInside(missing, file)
  );
}
