import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { CodedError, errorCode } from '#shared/errors.ts';
import { skillDocumentPath } from '../../skills/skill-document.ts';

/** Finds the skill in an unpacked archive: the directory itself, or one folder in it. Throws unless there is one. */
export async function findSingleSkillRoot(directory: string): Promise<string> {
  const entries = await readdir(directory, { withFileTypes: true });
  const folders = entries
    .filter(
      (entry) => entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== '__MACOSX',
    )
    .map(({ name }) => path.join(directory, name));
  const found: string[] = [];
  for (const candidate of [directory, ...folders]) {
    if (await hasSkillDocument(candidate)) found.push(candidate);
  }
  const [root] = found;
  if (found.length === 1 && root) return root;
  throw new CodedError('SKILL_PACKAGE_ROOT_AMBIGUOUS');
}

async function hasSkillDocument(directory: string): Promise<boolean> {
  try {
    return (await lstat(skillDocumentPath(directory))).isFile();
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}
