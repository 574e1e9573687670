import { createHash } from 'node:crypto';
import { lstat, readdir, readFile, realpath, stat } from 'node:fs/promises';
import path from 'node:path';

const maxDepth = 64;
const maxFiles = 4100;
const maxBytes = 129 * 1024 * 1024;
const executable = 0o111;

/** Throws if the bundle holds links or special files, or exceeds the limits. */
export async function assertResourceTree(root: string): Promise<void> {
  let files = 0;
  let bytes = 0;
  const visit = async (entryPath: string, depth: number): Promise<void> => {
    if (depth > maxDepth) throw new Error('Resource bundle depth exceeds limit');
    const stats = await lstat(entryPath);
    if (stats.isSymbolicLink()) throw new Error('Resource bundle contains a symbolic link');
    if (stats.isDirectory()) {
      for (const name of await readdir(entryPath))
        await visit(path.join(entryPath, name), depth + 1);
      return;
    }
    if (!stats.isFile()) throw new Error('Resource bundle contains a special file');
    files += 1;
    bytes += stats.size;
    if (files > maxFiles || bytes > maxBytes) throw new Error('Resource bundle exceeds limit');
  };
  await visit(root, 0);
}

/**
 * Hashes a directory's files, ignoring their times. `overrides` replaces the content of files by relative path.
 */
export async function getSkillDirectorySignature(
  root: string,
  overrides: ReadonlyMap<string, Uint8Array> = new Map(),
): Promise<string> {
  const hash = createHash('sha256');
  const visit = async (name: string, parents: readonly string[]): Promise<void> => {
    const entryPath = await realpath(path.join(root, name));
    const stats = await stat(entryPath);
    if (stats.isDirectory()) {
      if (parents.includes(entryPath)) throw new Error('Skill resources contain a directory cycle');
      hash.update(JSON.stringify(['directory', name]));
      for (const entry of (await readdir(entryPath)).toSorted()) {
        await visit(path.posix.join(name, entry), [...parents, entryPath]);
      }
      return;
    }
    if (!stats.isFile()) throw new Error('Skill resource is not a file or directory');
    const content = overrides.get(name) ?? (await readFile(entryPath));
    hash.update(JSON.stringify(['file', name, stats.mode & executable, content.length]));
    hash.update(content);
  };
  await visit('', []);
  return hash.digest('hex');
}
