import path from 'node:path';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import {
  createNativeSkillCatalogId,
  readOrdinarySkillEntryDigest,
} from '../plugins/fingerprints.ts';
import { prepareNativeSkillScope } from '../skills/native-skill-scope.ts';
import { removeUnusedDirectories, touchDirectory } from './projection/projection-files.ts';
import type { StrategyInput } from './strategies/strategies.ts';

export type NativeSkills = Pick<
  StrategyInput,
  | 'ordinarySkillCatalogId'
  | 'nativeSkillSourceDir'
  | 'nativeSkillScopeId'
  | 'nativeSkillAccessRoots'
>;

interface Options {
  skills: readonly InstalledSkill[];
  /** The directory of the user's own skills. */
  baseSkillsDir: string;
  /** Receives one directory for each set of skills. */
  scopesDirectory: string;
  assertCurrent: () => void;
  log: CategoryLogger;
}

/** Links the skills into one directory, for engines that read skills themselves, and identifies their content. */
export async function prepareNativeSkills({
  skills,
  baseSkillsDir,
  scopesDirectory,
  assertCurrent,
  log,
}: Options): Promise<NativeSkills> {
  // Of two folders with the same name, the first one counts, as everywhere else.
  const byFolder = new Map(skills.toReversed().map((skill) => [skill.folderName, skill]));
  const folderNames = [...byFolder.keys()].toSorted();
  const sourceDirectories = Object.fromEntries(
    folderNames
      .map((name) => [name, byFolder.get(name)!.path] as const)
      .filter(([, directory]) => path.dirname(directory) !== baseSkillsDir),
  );
  const contentDigest = await readOrdinarySkillEntryDigest(
    baseSkillsDir,
    folderNames,
    assertCurrent,
    { overrides: sourceDirectories, log },
  );
  const entries = [...byFolder.values()];
  const scopeId = canonicalJsonDigest({ baseSkillsDir, folderNames, sourceDirectories });
  const directory = path.join(scopesDirectory, scopeId);
  const { skillsDir, accessRoots } = await prepareNativeSkillScope(directory, {
    schemaVersion: 1,
    scopeId,
    baseSkillsDir,
    sourceDirectories,
    allowedSkillFolderNames: folderNames,
  });
  await touchDirectory(directory);
  await removeUnusedDirectories(scopesDirectory);
  return {
    ordinarySkillCatalogId: createNativeSkillCatalogId(baseSkillsDir, entries, [], contentDigest),
    nativeSkillSourceDir: skillsDir,
    nativeSkillScopeId: scopeId,
    nativeSkillAccessRoots: accessRoots,
  };
}
