import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import { getSkillDirectorySignature } from './resource-tree.ts';

/** A skill of the application, as messages refer to it. */
export interface HostSkillCatalogEntry {
  readonly id: `host:${string}`;
  /** By which the agent loads it. */
  readonly runtimeName: string;
  /** For people. */
  readonly label: string;
  readonly description: string;
  readonly descriptionZh?: string;
  /** Another one when anything in the skill has changed. */
  readonly signature: string;
}

const folderNamePattern = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;

/** `filter` gets all ids at once and returns those that may stay. */
export async function listHostSkillCatalog(
  installed: readonly InstalledSkill[],
  filter: (ids: readonly string[]) => ReadonlySet<string> = (ids) => new Set(ids),
): Promise<readonly HostSkillCatalogEntry[]> {
  const skills = installed.filter(({ source, disabled }) => source === 'builtin' && !disabled);
  const kept = filter(skills.map(({ folderName }) => `host:${folderName}`));
  const entries = skills
    .filter(({ folderName }) => kept.has(`host:${folderName}`))
    .toSorted((a, b) => a.folderName.localeCompare(b.folderName))
    .map(async (skill): Promise<HostSkillCatalogEntry> => {
      const { folderName, name, nameZh, description, descriptionZh } = skill;
      if (!folderNamePattern.test(folderName) || folderName.includes('..')) {
        throw new Error('Builtin Skill folder name is invalid');
      }
      return Object.freeze({
        id: `host:${folderName}`,
        runtimeName: folderName,
        label: nameZh ?? name,
        description,
        ...(descriptionZh && { descriptionZh }),
        signature: await getSkillDirectorySignature(skill.path),
      });
    });
  return Object.freeze(await Promise.all(entries));
}
