import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { parseFrontmatter, skillDocumentPath } from '../skill-document.ts';
import { digestSkillDirectory } from './tree-digest.ts';

const folderName = 'nk-pages';

/**
 * Returns the frontmatter of the installed "nk-pages" if it is unchanged: equal to the one shipped beside
 * `builtinDirectory`, or to an earlier release.
 */
export async function readManagedLegacyPagesMetadata(
  builtinDirectory: string,
  managedSkillsDirectory: string,
  earlierDigests: readonly string[] = [],
): Promise<Record<string, unknown> | undefined> {
  const managed = path.join(managedSkillsDirectory, folderName);
  const digest = await digestSkillDirectory(managed);
  if (digest === undefined) return undefined;
  const shipped = path.join(path.dirname(builtinDirectory), folderName);
  const isKnown =
    earlierDigests.includes(digest) || digest === (await digestSkillDirectory(shipped));
  if (!isKnown) return undefined;
  try {
    const text = await readFile(skillDocumentPath(managed), 'utf8');
    return parseFrontmatter(text, { throwOnError: true }).data;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
