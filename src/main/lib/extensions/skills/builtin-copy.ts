import { lstat, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { readNamedSkillMd, skillDocumentName, skillDocumentPath } from './skill-document.ts';
import { toComparableDocument } from './skill-directories.ts';

/** Returns whether the installed SKILL.md equals the builtin's, apart from the installation keys. */
export async function matchesBuiltinSkillEntry(
  installedDirectory: string,
  builtinDirectory: string,
): Promise<boolean> {
  try {
    const builtin = await readBuiltinForm(builtinDirectory);
    return builtin !== undefined && builtin === (await readBuiltinForm(installedDirectory));
  } catch {
    return false;
  }
}

/** Returns whether every installed file equals the builtin's. Files that only the builtin has are ignored. */
export async function matchesBuiltinSkillFiles(
  installedDirectory: string,
  builtinDirectory: string,
  exemptsDocument = true,
): Promise<boolean> {
  try {
    for (const directory of [installedDirectory, builtinDirectory]) {
      if (!(await lstat(directory)).isDirectory()) return false;
    }
    for (const entry of await readdir(installedDirectory, { withFileTypes: true })) {
      if (exemptsDocument && entry.isFile() && entry.name === skillDocumentName) continue;
      const installed = path.join(installedDirectory, entry.name);
      const builtin = path.join(builtinDirectory, entry.name);
      const matches = entry.isDirectory()
        ? await matchesBuiltinSkillFiles(installed, builtin, false)
        : await areEqualFiles(installed, builtin);
      if (!matches) return false;
    }
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}

async function areEqualFiles(first: string, second: string): Promise<boolean> {
  const [a, b] = await Promise.all([lstat(first), lstat(second)]);
  if (!a.isFile() || !b.isFile() || a.size !== b.size) return false;
  return (await readFile(first)).equals(await readFile(second));
}

async function readBuiltinForm(directory: string): Promise<string | undefined> {
  if (!(await lstat(directory)).isDirectory()) return undefined;
  const document = await readNamedSkillMd(skillDocumentPath(directory));
  if (!document) return undefined;
  const { install_source: source = 'builtin', install_method: method = 'builtin' } = document.data;
  return source === 'builtin' && method === 'builtin' ? toComparableDocument(document) : undefined;
}
