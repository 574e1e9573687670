import type { PluginSkillFields } from '#shared/plugins/plugin-records.ts';
import { parseSkillMd, removeFrontmatter } from './frontmatter.ts';
import { isValidEntryName } from './package-content.ts';

/** Reads the files of a plugin package, unpacked or not. */
export interface PluginPackageReader {
  /** Returns undefined if the package has no such file. */
  readText: (relativePath: string) => Promise<string | undefined>;
}

export interface PackageSkillDetail extends Omit<PluginSkillFields, 'userInvocable'> {
  /** Holds the instructions for the agent. */
  markdown: string;
}

export async function readPluginPackageSkillDetail(
  reader: PluginPackageReader,
  skillFolderName: string,
): Promise<PackageSkillDetail> {
  if (!isValidEntryName(skillFolderName)) throw new Error('Invalid skill folder name');
  const text = await reader.readText(`skills/${skillFolderName}/SKILL.md`);
  if (!text) throw new Error(`Skill not found: ${skillFolderName}`);
  const { userInvocable: _userInvocable, ...fields } = parseSkillMd(text);
  return { ...fields, name: fields.name || skillFolderName, markdown: removeFrontmatter(text) };
}
