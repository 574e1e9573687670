import { createHash, type Hash } from 'node:crypto';
import { lstat, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { byproductNames, toComparableDocument } from '../skill-directories.ts';
import { readNamedSkillMd, skillDocumentName, skillDocumentPath } from '../skill-document.ts';

/**
 * Hashes a skill's files. Keys that record the installation do not count. Returns undefined for a missing
 * directory, an invalid document, and links or special files, which shipped skills never have.
 */
export async function digestSkillDirectory(directory: string): Promise<string | undefined> {
  try {
    const hash = createHash('sha256');
    return (await feed(hash, directory, '')) ? hash.digest('hex') : undefined;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Returns false if the tree cannot be compared. */
async function feed(hash: Hash, root: string, name: string): Promise<boolean> {
  const file = path.join(root, name);
  const stats = await lstat(file);
  if (stats.isDirectory()) {
    hash.update(JSON.stringify([name, 'directory']));
    for (const entry of (await readdir(file)).toSorted((a, b) => (a < b ? -1 : 1))) {
      if (byproductNames.has(entry)) continue;
      if (!(await feed(hash, root, path.posix.join(name, entry)))) return false;
    }
    return true;
  }
  if (!stats.isFile()) return false;
  const content = name === skillDocumentName ? await readManifest(root) : await readFile(file);
  if (content === undefined) return false;
  hash.update(JSON.stringify([name, 'file'])).update(content);
  return true;
}

async function readManifest(directory: string): Promise<string | undefined> {
  const document = await readNamedSkillMd(skillDocumentPath(directory));
  return document && toComparableDocument(document);
}
