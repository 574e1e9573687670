import { createHash } from 'node:crypto';
import { cp, lstat, readdir, readFile, realpath, rm, symlink } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getSkillDirectorySignature } from './resource-tree.ts';
import { skillDocumentName } from './skill-document.ts';

/** Describes a skill of a workbench component, as its prepared plugin must hold it. */
export interface ExpectedSkill {
  folderName: string;
  sourceDir: string;
  /** Holds the hex SHA-256 of the skill's SKILL.md. */
  contentHash: string;
  /** A copied directory must have this signature, if it differs from `contentHash`. */
  projectedContentHash?: string;
}

type PluginMutationLock = (pluginRoot: string, work: () => Promise<void>) => Promise<void>;

/** Links the target to the source directory, or copies the directory where links are not allowed. */
export async function linkOrCopy(
  source: string,
  target: string,
  log: CategoryLogger,
): Promise<void> {
  try {
    // The type is ignored outside Windows, where a junction needs no special rights.
    await symlink(source, target, 'junction');
  } catch (error) {
    log.warn('Failed to link component Skill, falling back to copy', {
      target,
      error: errorMessage(error),
    });
    await rm(target, { recursive: true, force: true });
    await cp(source, target, { recursive: true });
  }
}

/** Deletes a prepared plugin. The sources of its linked skills stay. */
export async function removeComponentSkillPlugin(
  pluginRoot: string,
  withLock: PluginMutationLock,
): Promise<void> {
  const root = path.resolve(pluginRoot);
  if (!path.isAbsolute(pluginRoot) || root === path.parse(root).root) {
    throw new Error('Component Skill plugin root must be a safe absolute path');
  }
  await withLock(root, () => rm(root, { recursive: true, force: true }));
}

/** Returns whether the plugin has this manifest and exactly these skill documents. Never throws. */
export function isPreparedPluginCurrent(
  pluginRoot: string,
  manifest: unknown,
  skills: readonly ExpectedSkill[],
): Promise<boolean> {
  return matchesPlugin(pluginRoot, manifest, skills, async (directory, skill) => {
    const document = await readFile(path.join(directory, skillDocumentName));
    return createHash('sha256').update(document).digest('hex') === skill.contentHash;
  });
}

/** Works like `isPreparedPluginCurrent`, but compares every file of a copied skill. */
export function isPreparedDirectoryPluginCurrent(
  pluginRoot: string,
  manifest: unknown,
  skills: readonly ExpectedSkill[],
  allowLinks = true,
): Promise<boolean> {
  return matchesPlugin(pluginRoot, manifest, skills, async (directory, skill, isLink) => {
    if (isLink) return allowLinks;
    const expected = skill.projectedContentHash ?? skill.contentHash;
    return (await getSkillDirectorySignature(directory)) === expected;
  });
}

async function matchesPlugin(
  pluginRoot: string,
  manifest: unknown,
  skills: readonly ExpectedSkill[],
  matchesContent: (directory: string, skill: ExpectedSkill, isLink: boolean) => Promise<boolean>,
): Promise<boolean> {
  try {
    const text = await readFile(path.join(pluginRoot, '.dovri-plugin/plugin.json'), 'utf8');
    if (JSON.stringify(JSON.parse(text)) !== JSON.stringify(manifest)) return false;
    const names = await readdir(path.join(pluginRoot, 'skills'));
    const expectedNames = skills.map((skill) => skill.folderName);
    if (!isDeepStrictEqual(names.toSorted(), expectedNames.toSorted())) return false;
    for (const skill of skills) {
      const directory = path.join(pluginRoot, 'skills', skill.folderName);
      const isLink = (await lstat(directory)).isSymbolicLink();
      if (isLink && (await realpath(directory)) !== (await realpath(skill.sourceDir))) return false;
      if (!(await matchesContent(directory, skill, isLink))) return false;
    }
    return true;
  } catch {
    return false;
  }
}
