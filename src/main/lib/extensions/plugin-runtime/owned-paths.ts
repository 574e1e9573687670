import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { isMissingPathError, PluginRuntimePathError } from './runtime-paths.ts';

/** Throws `PluginRuntimePathError` unless the path lies in the root. Call it before writing at a computed path. */
export function ensureOwnedPath(root: string, file: string): string {
  if (isPathInside(path.resolve(root), path.resolve(file))) return file;
  throw new PluginRuntimePathError(`Runtime path escapes its source root: ${file}`);
}

/** Returns the Markdown files below a directory of the root, depth first and sorted. A missing one has none. */
export async function collectMarkdownFiles(root: string, relative: string): Promise<string[]> {
  const directory = ensureOwnedPath(root, path.join(root, relative));
  const entries = await readdir(directory, { withFileTypes: true }).catch((error: unknown) => {
    if (isMissingPathError(error)) return [];
    throw error;
  });
  const files: string[] = [];
  for (const entry of entries.toSorted((a, b) => a.name.localeCompare(b.name))) {
    const file = ensureOwnedPath(root, path.join(directory, entry.name));
    if (entry.isDirectory()) {
      files.push(...(await collectMarkdownFiles(root, path.join(relative, entry.name))));
    } else if (entry.isFile() && entry.name.endsWith('.md')) {
      files.push(file);
    }
  }
  return files;
}
