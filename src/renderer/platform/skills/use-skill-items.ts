import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Sparkles } from 'lucide-react';
import { useRpc } from '../identity/page-context.ts';
import { languageAtom } from '../locale/language.ts';
import { presentSkill } from './skill-list.ts';
import type { ComposerItem, ComposerMenuContext } from '../workbench/composer-sections.ts';

/** Returns the skills that the user can mention in a message. */
export function useSkillItems({ isOpen }: ComposerMenuContext): ComposerItem[] {
  const { skills } = useRpc();
  const language = useAtomValue(languageAtom);
  const installed = useQuery({ ...skills.list.queryOptions(), enabled: isOpen }).data ?? [];
  return installed
    .filter(({ disabled, userInvocable }) => !disabled && userInvocable)
    .map((skill) => {
      const { title, description } = presentSkill(skill, language);
      const mention = { label: `@${skill.name}`, token: `@[skill:${skill.name}]` };
      return { icon: Sparkles, name: title, keyword: skill.name, detail: description, mention };
    });
}
