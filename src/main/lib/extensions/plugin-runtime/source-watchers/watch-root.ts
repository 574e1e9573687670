import { mkdir, rm, writeFile } from 'node:fs/promises';
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import type { SourceDirectory } from './source-catalogue.ts';

const sourceDirectoryNames = new Set(['skills', 'plugins', 'plugins-custom']);
export const healthDirectoryName = '.source-watch';

/** Returns the distinct directories, sorted. Throws for one whose name says neither skills nor plugins. */
export function describeSourceDirectories(directories: readonly string[]): SourceDirectory[] {
  return [...new Set(directories.map((directory) => path.resolve(directory)))]
    .sort()
    .map((directory) => {
      const name = path.basename(directory);
      if (!sourceDirectoryNames.has(name)) {
        throw new Error('Unknown Plugin Runtime source directory');
      }
      return { path: directory, kind: name === 'skills' ? 'skill' : 'plugin' };
    });
}

/** Returns the deepest folder that holds all directories, or undefined if only the file system's root does. */
export function deriveWatchRoot(directories: readonly SourceDirectory[]): string | undefined {
  const [first, ...others] = directories.map(({ path: directory }) => path.dirname(directory));
  if (first === undefined) return undefined;
  let root = first;
  while (!others.every((parent) => `${parent}${path.sep}`.startsWith(withSeparator(root)))) {
    root = path.dirname(root);
  }
  return root === path.dirname(root) ? undefined : root;
}

/** Writes files into the root until `isSeen` returns true for one, which proves that changes are reported. */
export async function probeWatcher(
  root: string,
  isSeen: (name: string) => boolean,
  { signal, pause }: { signal: AbortSignal; pause: () => Promise<void> },
): Promise<boolean> {
  const directory = path.join(root, healthDirectoryName);
  const names: string[] = [];
  try {
    await mkdir(directory, { recursive: true, mode: 0o700 });
    while (!signal.aborted) {
      const name = randomUUID();
      names.push(name);
      await writeFile(path.join(directory, name), '');
      await pause();
      if (names.some(isSeen)) return true;
    }
    return false;
  } finally {
    await rm(directory, { recursive: true, force: true });
  }
}

function withSeparator(directory: string): string {
  return directory.endsWith(path.sep) ? directory : directory + path.sep;
}
