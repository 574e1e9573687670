import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Bot, Sparkles } from 'lucide-react';
import { createContext, use } from 'react';
import { serializeSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import { useRpc } from '../identity/page-context.ts';
import { languageAtom } from '../locale/language.ts';
import { presentSkill } from './skill-list.ts';
import type { ComposerItem, ComposerMenuContext } from '../workbench/composer-sections.ts';

/** The conversation whose composer this is. Absent before the task exists. */
export const ComposerConversationContext = createContext<
  { chatId: string; subChatId: string } | undefined
>(undefined);

/** Returns the skills that the user can mention in a message, those of plugins last. */
export function useSkillItems({ isOpen }: ComposerMenuContext): ComposerItem[] {
  const all = useInstalledSkillItems(isOpen);
  const { apps } = useRpc();
  const conversation = use(ComposerConversationContext);
  const mentionable = useQuery({
    ...apps.getMentionable.queryOptions(conversation ?? { chatId: '', subChatId: '' }),
    enabled: isOpen && conversation !== undefined,
  });
  if (conversation && mentionable.isPending) return [];
  // The agent of an application knows only what the application has chosen for it.
  if (!mentionable.data) return all.map(({ item }) => item);
  const { skills, subagents } = mentionable.data;
  const own = skills.filter(({ id }) => id.startsWith('nkapp:'));
  return [
    ...own.map(({ id, label, description }) => ({
      icon: Sparkles,
      name: label,
      detail: description,
      mention: { label: `@${label}`, token: `@[skill:${id}]` },
    })),
    ...subagents.map(({ name, description }) => ({
      icon: Bot,
      name,
      detail: description,
      mention: { label: `@${name}`, token: `@[agent:${name}]` },
    })),
    ...all.filter(({ id }) => skills.some((skill) => skill.id === id)).map(({ item }) => item),
  ];
}

function useInstalledSkillItems(isOpen: boolean): { id?: string; item: ComposerItem }[] {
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
        const item = {
          icon: Sparkles,
          name: title,
          hint,
          keyword: skill.name,
          detail: description,
          mention,
        };
        return { id: `host:${skill.folderName}`, item };
      }),
    ...ofPlugins
      .filter(({ userInvocable }) => userInvocable !== false)
      .map((skill) => {
        const { name, nameCn, pluginName, pluginSkillId } = skill;
        const { title, description } = presentSkill({ ...skill, nameZh: nameCn }, language);
        const reference = serializeSkillMentionReference({ runtimeName: name, pluginSkillId });
        const item = {
          icon: Sparkles,
          name: title,
          hint: hintOf(skill, language),
          keyword: `${name} ${pluginName}`,
          detail: `${pluginName} · ${description}`,
          mention: { label: `@${name}`, token: `@[skill:${reference}]` },
        };
        return { item };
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
