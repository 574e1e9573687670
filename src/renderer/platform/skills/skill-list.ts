import type { BuiltinSkill, InstalledSkill, SkillHeader } from '#shared/skills/skill-records.ts';

export interface ListedSkill {
  folderName: string;
  title: string;
  /** The first sentence of the skill's description. The rest only tells the agent when to use it. */
  description: string;
  isOn: boolean;
  /** True for a skill that the user created or installed, and may delete. */
  isOwn: boolean;
}

/** Returns all skills, the user's own first. */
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

/** Returns a skill's name and description in the interface language. */
export function presentSkill(
  skill: Pick<
    SkillHeader,
    'name' | 'nameZh' | 'nameEn' | 'description' | 'descriptionZh' | 'descriptionEn'
  >,
  language: string,
): { title: string; description: string } {
  const { name, nameZh, nameEn, description, descriptionZh, descriptionEn } = skill;
  const isChinese = language.startsWith('zh');
  return {
    title: toReadableName((isChinese ? nameZh : nameEn) ?? name),
    description: (isChinese ? descriptionZh : descriptionEn) ?? description,
  };
}

/** Returns a name such as "weekly-report" in the form "Weekly report". Other names stay as they are. */
export function toReadableName(name: string): string {
  if (!/^[a-z\d]+(?:-[a-z\d]+)+$/.test(name)) return name;
  return name.charAt(0).toUpperCase() + name.slice(1).replaceAll('-', ' ');
}
