import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import type { FoundFile } from '#shared/files/file-records.ts';
import type { FileAccessScope } from '../access/file-access-scope.ts';

const ignoredDirectories = new Set(['node_modules', '__pycache__', 'venv', '$RECYCLE.BIN']);
const ignoredFiles = new Set(['.DS_Store', 'Thumbs.db', 'desktop.ini', '.env', '.netrc']);
const ignoredExtensions = new Set(['.lock', '.pyc', '.class', '.o', '.swp', '.tmp']);
const allowedLockFiles = new Set(['yarn.lock', 'Cargo.lock', 'poetry.lock', 'Gemfile.lock']);
/** Holds the data of programs, which nobody looks for by name. */
const programFolders = ['AppData', 'Library'];

interface ScanOptions {
  maxDepth?: number;
  /** A task may work in a whole home directory. */
  maxEntries?: number;
  scope?: FileAccessScope;
}

/**
 * Lists a folder's tree, level by level. Links are neither listed nor followed. `scope` is asked about each folder only,
 * because the check is slow and synchronous; the caller checks the files that it uses.
 */
export async function scanDirectory(
  root: string,
  { maxDepth = 15, maxEntries = 50_000, scope }: ScanOptions = {},
): Promise<FoundFile[]> {
  const found: FoundFile[] = [];
  /** More files than this in one folder, such as a mailbox, must not keep other folders out of the list. */
  const maxEarlyFiles = maxEntries / 10;
  const late: FoundFile[] = [];
  const skipped = new Set(programFolders.map((name) => path.join(homedir(), name)));
  let level = [''];
  for (let depth = 0; depth <= maxDepth && found.length < maxEntries; depth += 1) {
    const next: string[] = [];
    for (const relative of level) {
      if (found.length >= maxEntries) break;
      const directory = path.join(root, relative);
      scope?.assertCurrent();
      if (skipped.has(directory) || scope?.canRead(directory) === false) continue;
      if (relative) found.push({ path: relative, type: 'folder' });
      const entries = await readdir(directory, { withFileTypes: true }).catch(() => []);
      scope?.assertCurrent();
      const listed = entries.filter(isListed);
      const toPath = ({ name }: Dirent): string => (relative ? `${relative}/${name}` : name);
      const files = listed.filter((entry) => entry.isFile());
      for (const [index, file] of files.slice(0, maxEntries).entries()) {
        (index < maxEarlyFiles ? found : late).push({ path: toPath(file), type: 'file' });
      }
      for (const entry of listed) if (entry.isDirectory()) next.push(toPath(entry));
    }
    level = next;
  }
  return found.concat(late).slice(0, maxEntries);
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
