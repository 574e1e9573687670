import {
  closeSync,
  lstatSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
  type Stats,
  statSync,
} from 'node:fs';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { attempt } from '../file-checks.ts';

// Every check here answers "no" when the file system fails, so that an error never grants anything.

export function pathKey(file: string): string {
  return path.resolve(file).toLowerCase();
}

export function isSamePath(first: string, second: string): boolean {
  return pathKey(first) === pathKey(second);
}

/** Returns whether the path is one of the roots or lies below one, in any letter case. */
export function isWithin(roots: readonly string[], file: string): boolean {
  return roots.some((root) => isPathInside(pathKey(root), pathKey(file)));
}

export function isVolumeRoot(file: string): boolean {
  return isSamePath(file, path.dirname(path.resolve(file)));
}

/** Returns whether the path starts at a local volume. Tests on other systems use their one root. */
export function isDrivePath(file: string): boolean {
  return path.sep === '/' ? file.startsWith('/') : /^[a-z]:[\\/]/i.test(file);
}

export function stripNamespacePrefix(file: string): string {
  return file.replace(/^\\[\\?]\?\\/, '');
}

export function findRealPath(file: string): string | undefined {
  return attempt(() => realpathSync.native(file));
}

/** Returns the real path if it names a regular file. */
export function findRealFile(file: string): string | undefined {
  return isFile(file) ? findRealPath(file) : undefined;
}

export function isFile(file: string): boolean {
  return attempt(() => statSync(file).isFile()) ?? false;
}

export function isDirectory(file: string): boolean {
  return attempt(() => statSync(file).isDirectory()) ?? false;
}

/** Inspects the entry itself, without following a link. */
export function inspectEntry(file: string): Stats | undefined {
  return attempt(() => lstatSync(file));
}

export function listDirectory(directory: string): string[] {
  return attempt(() => readdirSync(directory))?.map((name) => path.join(directory, name)) ?? [];
}

/** Returns up to `length` bytes from the position on. */
export function readBytes(file: string, position: number, length: number): Buffer {
  const bytes = Buffer.alloc(length);
  const count = attempt(() => {
    const descriptor = openSync(file, 'r');
    try {
      return readSync(descriptor, bytes, 0, length, position);
    } finally {
      closeSync(descriptor);
    }
  });
  return bytes.subarray(0, count ?? 0);
}

export function uniquePaths(paths: readonly string[]): string[] {
  const first = new Map<string, string>();
  for (const file of paths) if (!first.has(pathKey(file))) first.set(pathKey(file), file);
  return [...first.values()];
}
