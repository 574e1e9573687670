import { lstat, mkdir, readdir, readFile, realpath, rm, stat, symlink } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { parseJson } from '#shared/json.ts';

/** Which skills an engine gets that looks for them in a folder of its own. */
export interface SkillScopeManifest {
  schemaVersion: number;
  scopeId: string;
  baseSkillsDir: string;
  /** Where folders lie that are not in `baseSkillsDir`. */
  sourceDirectories?: Record<string, string>;
  allowedSkillFolderNames: string[];
}

export interface CompletedSkillScope {
  scopeId: string;
  skillsDir: string;
  /** What the engine has to be able to read. */
  accessRoots: string[];
}

/** Written last: without it the folder is of no use. */
const completeName = '.complete';
const skillsName = 'skills';

/** The real folders of the skills, in their order. */
export async function resolveAccessRoots({
  baseSkillsDir,
  sourceDirectories = {},
  allowedSkillFolderNames,
}: SkillScopeManifest): Promise<string[]> {
  return Promise.all(
    allowedSkillFolderNames.map(async (name) => {
      const source = Object.hasOwn(sourceDirectories, name)
        ? sourceDirectories[name]!
        : path.join(baseSkillsDir, name);
      if ((await stat(source)).isDirectory()) return realpath(source);
      throw new Error(`Native Skill source is not a directory: ${source}`);
    }),
  );
}

/** Makes the folder hold exactly these skills, as links. One that does already stays as it is. */
export async function prepareNativeSkillScope(
  directory: string,
  manifest: SkillScopeManifest,
): Promise<CompletedSkillScope> {
  const accessRoots = await resolveAccessRoots(manifest);
  const completed = await readCompletedScope(directory, manifest, accessRoots);
  if (completed) return completed;
  await rm(directory, { recursive: true, force: true });
  const skillsDir = path.join(directory, skillsName);
  await mkdir(skillsDir, { recursive: true });
  for (const [index, name] of manifest.allowedSkillFolderNames.entries()) {
    await symlink(accessRoots[index]!, path.join(skillsDir, name), 'junction');
  }
  await writeFileAtomic(path.join(directory, completeName), JSON.stringify(manifest));
  return { scopeId: manifest.scopeId, skillsDir, accessRoots };
}

/** Undefined when anything in the folder is not as it should be. */
export async function readCompletedScope(
  directory: string,
  manifest: SkillScopeManifest,
  accessRoots: string[],
): Promise<CompletedSkillScope | undefined> {
  const names = manifest.allowedSkillFolderNames;
  const skillsDir = path.join(directory, skillsName);
  try {
    const isWhole =
      (await lstat(directory)).isDirectory() &&
      isDeepStrictEqual((await readdir(directory)).toSorted(), [completeName, skillsName]) &&
      isDeepStrictEqual((await readdir(skillsDir)).toSorted(), names.toSorted());
    const stored = parseJson(await readFile(path.join(directory, completeName), 'utf8'));
    if (!isWhole || !isDeepStrictEqual(stored, manifest)) return undefined;
    for (const [index, name] of names.entries()) {
      const link = path.join(skillsDir, name);
      const isLink = (await lstat(link)).isSymbolicLink();
      if (!isLink || (await realpath(link)) !== accessRoots[index]) return undefined;
    }
    return { scopeId: manifest.scopeId, skillsDir, accessRoots };
  } catch {
    return undefined;
  }
}
