import { lstat, mkdir, readdir, readFile, realpath, rm, stat, symlink } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { parseJson } from '#shared/json.ts';

/** Lists the skills for an engine that reads them from its own directory. */
export interface SkillScopeManifest {
  schemaVersion: number;
  scopeId: string;
  baseSkillsDir: string;
  /** Maps the folders outside `baseSkillsDir` to their sources. */
  sourceDirectories?: Record<string, string>;
  allowedSkillFolderNames: string[];
}

export interface CompletedSkillScope {
  scopeId: string;
  skillsDir: string;
  /** The engine needs read access to these directories. */
  accessRoots: string[];
}

/** This file is written last and marks the scope as complete. */
const completeName = '.complete';
const skillsName = 'skills';

/** Returns the real paths of the skill folders, in manifest order. */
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

/** Fills the scope directory with links to exactly these skills. A complete scope is reused. */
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

/** Returns the scope, or undefined if the directory does not match the manifest. */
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
