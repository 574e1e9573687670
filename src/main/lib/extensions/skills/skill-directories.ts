import { createHash, randomUUID } from 'node:crypto';
import type { Dirent } from 'node:fs';
import { cp, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { canonicalJson } from '#shared/json.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import {
  readNamedSkillMd,
  type SkillDocument,
  skillDocumentName,
  skillDocumentPath,
} from './skill-document.ts';

const maxListedSkills = 200;

/** Returns the root's valid folder names, sorted. A missing or unreadable root has none. */
export async function listSkillFolderNames(root: string): Promise<string[]> {
  const names = (await listVisibleFolders(root)).filter((name) => validateFolderName(name));
  return names.toSorted((a, b) => a.localeCompare(b));
}

/** Returns as many of the directory's skills as a model is told of, in an order that no locale changes. */
export async function listSkillNames(directory: string): Promise<string[]> {
  return (await listVisibleFolders(directory)).toSorted().slice(0, maxListedSkills);
}

async function listVisibleFolders(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  const visible = entries.filter(({ name }) => !name.startsWith('.'));
  const isFolder = await Promise.all(visible.map((entry) => isDirEntry(root, entry)));
  return visible.filter((_entry, index) => isFolder[index]).map(({ name }) => name);
}

/** Returns whether the entry is a directory or a link to one. */
async function isDirEntry(parent: string, entry: Dirent): Promise<boolean> {
  if (!entry.isSymbolicLink()) return entry.isDirectory();
  const target = await stat(path.join(parent, entry.name)).catch(() => undefined);
  return target?.isDirectory() ?? false;
}

/** Returns the path of a direct child of the root. Throws if the name would escape it. */
export function skillFolderPath(root: string, folderName: string): string {
  const directory = path.resolve(root, folderName);
  if (!validateFolderName(folderName) || path.dirname(directory) !== path.resolve(root)) {
    throw new Error('Invalid skill folder name');
  }
  return directory;
}

/**
 * Replaces the destination with a copy of the source. The old directory is kept if the copy or the swap fails.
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

/** These keys record the installation and are ignored when skills are compared. */
const installationKeys = new Set(['disabled', 'enabled_at', 'install_source', 'install_method']);

/**
 * Hashes a skill's content. Returns undefined if it holds links or special files, which builtin copies never do.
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
  const document = await readNamedSkillMd(skillDocumentPath(directory));
  return document && toComparableDocument(document);
}

/** Returns a text that is equal for documents that differ only in key order and installation keys. */
export function toComparableDocument(document: SkillDocument): string {
  const data = Object.entries(document.data).filter(([key]) => !installationKeys.has(key));
  return canonicalJson([Object.fromEntries(data), document.body]);
}
