import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { presentSkill } from '#renderer/platform/skills/skill-list.ts';

/** Returns the skills of the enabled plugins. */
export function usePluginSkills() {
  const { plugins } = useRpc();
  const language = useAtomValue(languageAtom);
  const listed = useQuery(plugins.listPluginSkills.queryOptions()).data ?? [];
  return listed.map((skill) => ({
    ...skill,
    ...presentSkill({ ...skill, nameZh: skill.nameCn }, language),
    id: skill.pluginSkillId,
  }));
}
