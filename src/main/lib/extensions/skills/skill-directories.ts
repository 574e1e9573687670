import { randomUUID } from 'node:crypto';
import type { Dirent } from 'node:fs';
import { cp, readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { errorCode } from '#shared/errors.ts';
import { canonicalJson } from '#shared/json.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import type { SkillDocument } from './skill-document.ts';

const maxListedSkills = 200;

/** Folders of tools, whose many files change nothing that agents are offered. */
export const toolFolders: ReadonlySet<string> = new Set([
  'node_modules',
  '.git',
  '__pycache__',
  '.venv',
]);

/** What file managers and Python write into any folder that somebody opens or runs. It is no change by the user. */
export const byproductNames: ReadonlySet<string> = new Set([
  '.DS_Store',
  'Thumbs.db',
  'desktop.ini',
  '__pycache__',
]);

/** Returns the root's valid folder names, sorted. A missing or unreadable root has none. */
export async function listSkillFolderNames(root: string): Promise<string[]> {
  const names = (await listVisibleFolders(root)).filter((name) => validateFolderName(name));
  // A collator takes 3 MB, and such names have the same order without one.
  if (names.every((name) => /^[a-z\d-]+$/.test(name))) return names.toSorted();
  return names.toSorted(new Intl.Collator().compare);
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
export function replaceDirectory(source: string, destination: string): Promise<void> {
  return installDirectory(destination, (staged) => cp(source, staged, { recursive: true }));
}

/** Replaces the destination with what `write` puts into a new directory. A failure keeps the old one. */
export async function installDirectory(
  destination: string,
  write: (directory: string) => Promise<void>,
): Promise<void> {
  const { dir: parent, base: name } = path.parse(destination);
  const suffix = randomUUID();
  const copy = path.join(parent, `.new-${name}-${suffix}`);
  const old = path.join(parent, `.old-${name}-${suffix}`);
  try {
    await write(copy);
    const hasOld = await renameIfThere(destination, old);
    try {
      await renameWithRetry(copy, destination);
    } catch (error) {
      // If this fails too, `recoverInterruptedInstalls` puts the old directory back later.
      if (hasOld) await renameWithRetry(old, destination);
      throw error;
    }
    await rm(old, { recursive: true, force: true });
  } finally {
    await rm(copy, { recursive: true, force: true });
  }
}

/** Removes a directory, or a link to one, at once: after a crash it is either whole or gone. */
export async function removeInstalledDirectory(directory: string): Promise<void> {
  const { dir, base } = path.parse(directory);
  // The name tells `recoverInterruptedInstalls` to delete the folder.
  const removed = path.join(dir, `.new-${base}-${randomUUID()}`);
  await renameWithRetry(directory, removed);
  await rm(removed, { recursive: true, force: true, maxRetries: 3 });
}

const interrupted = /^\.(new|old)-(.+)-[0-9a-f-]{36}$/;

/**
 * Cleans up after installations that a crash has cut off: an old directory goes back to its place unless the new one
 * is there. Call it before anything is installed below `parent`.
 */
export async function recoverInterruptedInstalls(parent: string): Promise<void> {
  for (const entry of await readdir(parent)) {
    const [, kind, name] = interrupted.exec(entry) ?? [];
    if (name === undefined) continue;
    const leftover = path.join(parent, entry);
    const destination = path.join(parent, name);
    const isNeeded = kind === 'old' && !(await stat(destination).catch(() => undefined));
    if (isNeeded) await renameWithRetry(leftover, destination);
    else await rm(leftover, { recursive: true, force: true });
  }
}

async function renameIfThere(source: string, destination: string): Promise<boolean> {
  try {
    await renameWithRetry(source, destination);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}

/** The key under which a skill's document records the digest of the installed version. */
export const installedDigestKey = 'installed_digest';

/** These keys record the installation and are ignored when skills are compared. */
const installationKeys = new Set([
  'disabled',
  'enabled_at',
  'install_source',
  'install_method',
  'share_id',
  installedDigestKey,
]);

/** Returns a text that is equal for documents that differ only in key order and installation keys. */
export function toComparableDocument(document: SkillDocument): string {
  const data = Object.entries(document.data).filter(([key]) => !installationKeys.has(key));
  return canonicalJson([Object.fromEntries(data), document.body]);
}
