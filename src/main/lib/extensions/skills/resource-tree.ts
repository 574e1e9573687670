import { createHash } from 'node:crypto';
import { lstat, readdir, readFile, realpath, stat } from 'node:fs/promises';
import path from 'node:path';

const maxDepth = 64;
const maxFiles = 4100;
const maxBytes = 129 * 1024 * 1024;
const executable = 0o111;

/** Fails for a bundle with links or special files in it, or one that is too large to be a skill. */
export async function assertResourceTree(root: string): Promise<void> {
  let files = 0;
  let bytes = 0;
  const visit = async (place: string, depth: number): Promise<void> => {
    if (depth > maxDepth) throw new Error('Resource bundle depth exceeds limit');
    const facts = await lstat(place);
    if (facts.isSymbolicLink()) throw new Error('Resource bundle contains a symbolic link');
    if (facts.isDirectory()) {
      for (const name of await readdir(place)) await visit(path.join(place, name), depth + 1);
      return;
    }
    if (!facts.isFile()) throw new Error('Resource bundle contains a special file');
    files += 1;
    bytes += facts.size;
    if (files > maxFiles || bytes > maxBytes) throw new Error('Resource bundle exceeds limit');
  };
  await visit(root, 0);
}

/**
 * Equal for directories with the same files, whenever they were written. `overrides` has what counts instead of
 * the content of some, by their paths in the directory.
 */
export async function getSkillDirectorySignature(
  root: string,
  overrides: ReadonlyMap<string, Uint8Array> = new Map(),
): Promise<string> {
  const hash = createHash('sha256');
  const visit = async (name: string, parents: readonly string[]): Promise<void> => {
    const place = await realpath(path.join(root, name));
    const facts = await stat(place);
    if (facts.isDirectory()) {
      if (parents.includes(place)) throw new Error('Skill resources contain a directory cycle');
      hash.update(JSON.stringify(['directory', name]));
      for (const entry of (await readdir(place)).toSorted()) {
        await visit(path.posix.join(name, entry), [...parents, place]);
      }
      return;
    }
    if (!facts.isFile()) throw new Error('Skill resource is not a file or directory');
    const content = overrides.get(name) ?? (await readFile(place));
    hash.update(JSON.stringify(['file', name, facts.mode & executable, content.length]));
    hash.update(content);
  };
  await visit('', []);
  return hash.digest('hex');
}
