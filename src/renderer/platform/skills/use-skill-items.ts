import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Sparkles } from 'lucide-react';
import { serializeSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import { useRpc } from '../identity/page-context.ts';
import { languageAtom } from '../locale/language.ts';
import { presentSkill } from './skill-list.ts';
import type { ComposerItem, ComposerMenuContext } from '../workbench/composer-sections.ts';

/** Returns the skills that the user can mention in a message, those of plugins last. */
export function useSkillItems({ isOpen }: ComposerMenuContext): ComposerItem[] {
  const { skills, plugins } = useRpc();
  const language = useAtomValue(languageAtom);
  const installed = useQuery({ ...skills.list.queryOptions(), enabled: isOpen }).data ?? [];
  const ofPlugins =
    useQuery({ ...plugins.listPluginSkills.queryOptions(), enabled: isOpen }).data ?? [];
  return [
    ...installed
      .filter(({ disabled, userInvocable }) => !disabled && userInvocable)
      .map((skill) => {
        const { title, description } = presentSkill(skill, language);
        const hint = hintOf(skill, language);
        const mention = { label: `@${skill.name}`, token: `@[skill:${skill.name}]` };
        return {
          icon: Sparkles,
          name: title,
          hint,
          keyword: skill.name,
          detail: description,
          mention,
        };
      }),
    ...ofPlugins
      .filter(({ userInvocable }) => userInvocable !== false)
      .map((skill) => {
        const { name, nameCn, pluginName, pluginSkillId } = skill;
        const { title, description } = presentSkill({ ...skill, nameZh: nameCn }, language);
        const reference = serializeSkillMentionReference({ runtimeName: name, pluginSkillId });
        return {
          icon: Sparkles,
          name: title,
          hint: hintOf(skill, language),
          keyword: `${name} ${pluginName}`,
          detail: `${pluginName} · ${description}`,
          mention: { label: `@${name}`, token: `@[skill:${reference}]` },
        };
      }),
  ];
}

interface ArgumentHints {
  argumentHint?: string;
  argumentHintZh?: string;
  argumentHintEn?: string;
}

function hintOf({ argumentHint, argumentHintZh, argumentHintEn }: ArgumentHints, language: string) {
  return (language.startsWith('zh') ? argumentHintZh : argumentHintEn) ?? argumentHint;
}
