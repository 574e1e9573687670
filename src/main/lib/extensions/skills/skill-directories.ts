import { createHash, randomUUID } from 'node:crypto';
import { cp, readdir, readFile, realpath, rename, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorCode } from '#shared/errors.ts';
import { canonicalJson } from '#shared/json.ts';
import { isValidSkillFolderName } from '#shared/skills/skill-records.ts';
import { readNamedSkillMd, skillDocumentName } from './skill-document.ts';

/** The folders of that root, in the order in which people read them; none when it is not there. */
export async function listSkillFolderNames(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  const isFolder = await Promise.all(
    entries.map(async (entry) => {
      if (entry.name.startsWith('.') || !isValidSkillFolderName(entry.name)) return false;
      return entry.isDirectory() || (entry.isSymbolicLink() && isOwnLink(root, entry.name));
    }),
  );
  const names = entries.filter((_entry, index) => isFolder[index]).map((entry) => entry.name);
  return names.toSorted((a, b) => a.localeCompare(b));
}

/** A skill's folder may be read without asking, so a link to somewhere else in the user's files is none. */
async function isOwnLink(root: string, name: string): Promise<boolean> {
  try {
    const target = await realpath(path.join(root, name));
    const home = await realpath(root);
    return target !== home && isPathInside(home, target) && (await stat(target)).isDirectory();
  } catch {
    return false;
  }
}

/** The path of a folder directly below the root, whatever the name tries. */
export function skillFolderPath(root: string, folderName: string): string {
  const directory = path.resolve(root, folderName);
  if (!isValidSkillFolderName(folderName) || path.dirname(directory) !== path.resolve(root)) {
    throw new Error('Invalid skill folder name');
  }
  return directory;
}

/**
 * Puts a copy of the folder in the place of another one. Until the copy is complete the old one stays, and
 * it comes back when the copy cannot take its place.
 */
export async function replaceDirectory(source: string, destination: string): Promise<void> {
  const suffix = randomUUID();
  const copy = path.join(path.dirname(destination), `.new-${suffix}`);
  const old = path.join(path.dirname(destination), `.old-${suffix}`);
  try {
    await cp(source, copy, { recursive: true });
    const hasOld = await renameIfThere(destination, old);
    try {
      await rename(copy, destination);
    } catch (error) {
      if (hasOld) await rename(old, destination);
      throw error;
    }
  } finally {
    await rm(copy, { recursive: true, force: true });
    await rm(old, { recursive: true, force: true });
  }
}

async function renameIfThere(source: string, destination: string): Promise<boolean> {
  try {
    await rename(source, destination);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}

/** Written by whoever installs a skill or switches it off; the skill stays the same. */
const installationKeys = new Set(['disabled', 'enabled_at', 'install_source', 'install_method']);

/**
 * Equal for folders with the same skill. Undefined for one with links or special files in it: that is no
 * copy of ours, and following a link could lead through the whole disk.
 */
export async function digestSkillDirectory(directory: string): Promise<string | undefined> {
  const hash = createHash('sha256');
  const entries = await readdir(directory, { recursive: true, withFileTypes: true });
  const paths = entries.map((entry) => path.join(entry.parentPath, entry.name));
  if (entries.some((entry) => !entry.isFile() && !entry.isDirectory())) return undefined;
  for (const file of paths.filter((_path, index) => entries[index]?.isFile()).toSorted()) {
    const name = path.relative(directory, file);
    const content = name === skillDocumentName ? await readSkill(directory) : await readFile(file);
    if (content === undefined) return undefined;
    hash.update(JSON.stringify([name, content.length])).update(content);
  }
  return hash.digest('hex');
}

async function readSkill(directory: string): Promise<string | undefined> {
  const document = await readNamedSkillMd(directory);
  if (!document) return undefined;
  const data = Object.entries(document.data).filter(([key]) => !installationKeys.has(key));
  return canonicalJson([Object.fromEntries(data), document.body]);
}
