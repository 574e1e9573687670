import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import { builtinSkillLists } from './builtin-lists.ts';
import { getSkillDirectorySignature } from './resource-tree.ts';

/** Describes a builtin skill that messages can refer to. */
export interface HostSkillCatalogEntry {
  readonly id: `host:${string}`;
  /** The agent loads the skill by this name. */
  readonly runtimeName: string;
  readonly label: string;
  readonly description: string;
  readonly descriptionZh?: string;
  /** Changes whenever any file of the skill changes. */
  readonly signature: string;
  readonly visibleInUi: boolean;
}

const folderNamePattern = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;

/** Returns the enabled builtin skills. `filter` is called once with all ids and returns those to keep. */
export async function listHostSkillCatalog(
  installed: readonly InstalledSkill[],
  filter: (ids: readonly string[]) => ReadonlySet<string> = (ids) => new Set(ids),
  uiHidden = builtinSkillLists.uiHidden,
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
        visibleInUi: !uiHidden.includes(folderName),
      });
    });
  return Object.freeze(await Promise.all(entries));
}
