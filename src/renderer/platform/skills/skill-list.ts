import type { BuiltinSkill, InstalledSkill, SkillHeader } from '#shared/skills/skill-records.ts';

export interface ListedSkill {
  folderName: string;
  title: string;
  /** The first sentence says what it does; the rest tells the agent when to use it. */
  description: string;
  isOn: boolean;
  /** Made or installed by the user, who may delete it. */
  isOwn: boolean;
}

/** All skills there are, the user's own first. */
export function listSkills(
  installed: readonly InstalledSkill[],
  builtin: readonly BuiltinSkill[],
  language: string,
): ListedSkill[] {
  const own = installed.filter(({ source }) => source === 'user');
  const toListed = (skill: SkillHeader & { folderName: string }) => ({
    folderName: skill.folderName,
    ...presentSkill(skill, language),
  });
  return [
    ...own.map((skill) => ({ ...toListed(skill), isOn: !skill.disabled, isOwn: true })),
    ...builtin.map((skill) => ({
      ...toListed(skill),
      isOn: skill.enabled && !skill.disabled,
      isOwn: false,
    })),
  ];
}

/** What a skill says of itself in the language of the interface. */
export function presentSkill(
  skill: SkillHeader,
  language: string,
): { title: string; description: string } {
  const { name, nameZh, nameEn, description, descriptionZh, descriptionEn } = skill;
  const isChinese = language.startsWith('zh');
  return {
    title: (isChinese ? nameZh : nameEn) ?? name,
    description: (isChinese ? descriptionZh : descriptionEn) ?? description,
  };
}
