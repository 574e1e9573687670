import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import type { FoundFile } from '#shared/files/file-records.ts';
import type { FileAccessScope } from '../access/file-access-scope.ts';

const ignoredDirectories = new Set(['node_modules', '__pycache__', 'venv', '$RECYCLE.BIN']);
const ignoredFiles = new Set(['.DS_Store', 'Thumbs.db', 'desktop.ini', '.env', '.netrc']);
const ignoredExtensions = new Set(['.lock', '.pyc', '.class', '.o', '.swp', '.tmp']);
const allowedLockFiles = new Set(['yarn.lock', 'Cargo.lock', 'poetry.lock', 'Gemfile.lock']);
/** A task may work in a whole home directory. */
const maxEntries = 50_000;

/** Lists a folder's tree with each folder before its contents. Links are neither listed nor followed. */
export async function scanDirectory(
  root: string,
  { maxDepth = 15, scope }: { maxDepth?: number; scope?: FileAccessScope } = {},
): Promise<FoundFile[]> {
  const found: FoundFile[] = [];
  const visit = async (relative: string, depth: number): Promise<void> => {
    const directory = path.join(root, relative);
    scope?.assertCurrent();
    if (depth > maxDepth || scope?.canRead(directory) === false) return;
    const entries = await readdir(directory, { withFileTypes: true }).catch(() => []);
    scope?.assertCurrent();
    for (const entry of entries) {
      if (found.length >= maxEntries) return;
      if (!isListed(entry) || scope?.canRead(path.join(directory, entry.name)) === false) continue;
      const file = path.posix.join(relative, entry.name);
      found.push({ path: file, type: entry.isFile() ? 'file' : 'folder' });
      if (entry.isDirectory()) await visit(file, depth + 1);
    }
  };
  await visit('', 0);
  return found;
}

function isListed(entry: Dirent): boolean {
  const { name } = entry;
  if (entry.isDirectory()) {
    return !ignoredDirectories.has(name) && !/^\.(?!github|vscode)/.test(name);
  }
  if (!entry.isFile() || ignoredFiles.has(name)) return false;
  const extension = /\.[^.]*$/.exec(name)?.[0].toLowerCase() ?? '';
  return !ignoredExtensions.has(extension) || allowedLockFiles.has(name);
}
