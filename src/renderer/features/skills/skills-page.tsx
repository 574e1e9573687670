import { useSuspenseQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useState } from 'react';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import { SkillDialog } from './skill-dialog.tsx';
import { type ListedSkill, listSkills } from './skill-list.ts';
import { useSwitchSkill } from './use-skill-changes.ts';

export default function SkillsPage() {
  const { skills } = useRpc();
  const language = useAtomValue(languageAtom);
  const installed = useSuspenseQuery(skills.list.queryOptions()).data;
  const builtin = useSuspenseQuery(skills.listBuiltin.queryOptions()).data;
  const [opened, setOpened] = useState<ListedSkill>();
  const listed = listSkills(installed, builtin, language);
  const own = listed.filter(({ isOwn }) => isOwn);
  return (
    <>
      <p className="mb-6 text-muted">{t('skills.text')}</p>
      <SettingsGroup title={t('skills.own')}>
        {own.length === 0 && <p className="px-4 py-3 text-muted">{t('skills.own.none')}</p>}
        {own.map((skill) => (
          <SkillRow key={skill.folderName} skill={skill} onOpen={() => setOpened(skill)} />
        ))}
      </SettingsGroup>
      <SettingsGroup title={t('skills.builtin')}>
        {listed
          .filter(({ isOwn }) => !isOwn)
          .map((skill) => (
            <SkillRow key={skill.folderName} skill={skill} onOpen={() => setOpened(skill)} />
          ))}
      </SettingsGroup>
      {opened && <SkillDialog skill={opened} onClose={() => setOpened(undefined)} />}
    </>
  );
}

function SkillRow({ skill, onOpen }: { skill: ListedSkill; onOpen: () => void }) {
  const { title, description, isOn } = skill;
  const change = useSwitchSkill(skill);
  return (
    <div className="flex items-center gap-4 pr-4">
      <button
        type="button"
        className="min-w-0 flex-1 rounded-control py-2.5 pl-4 text-left"
        onClick={onOpen}
      >
        <span className="block truncate">{title}</span>
        <span className="line-clamp-2 text-small text-muted">{firstSentence(description)}</span>
      </button>
      <Switch
        label={title}
        isOn={change.isPending ? change.variables : isOn}
        onChange={(next) => change.mutate(next)}
      />
    </div>
  );
}

function firstSentence(text: string): string {
  return /^.+?[.。](?=\s|$)/.exec(text)?.[0] ?? text;
}
