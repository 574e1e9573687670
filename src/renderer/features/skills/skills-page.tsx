import { useSuspenseQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { SearchX } from 'lucide-react';
import { useState } from 'react';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { type ListedSkill, listSkills } from '#renderer/platform/skills/skill-list.ts';
import { SkillDialog } from './skill-dialog.tsx';
import { useSwitchSkill } from './use-skill-changes.ts';

export default function SkillsPage() {
  const { skills } = useRpc();
  const language = useAtomValue(languageAtom);
  const installed = useSuspenseQuery(skills.list.queryOptions()).data;
  const builtin = useSuspenseQuery(skills.listBuiltin.queryOptions()).data;
  const [opened, setOpened] = useState<ListedSkill>();
  const [query, setQuery] = useState('');
  const listed = listSkills(installed, builtin, language).filter(({ title, description }) =>
    `${title}\n${description}`.toLowerCase().includes(query.trim().toLowerCase()),
  );
  const toRow = (skill: ListedSkill) => (
    <SkillRow key={skill.folderName} skill={skill} onOpen={() => setOpened(skill)} />
  );
  const ownRows = listed.filter(({ isOwn }) => isOwn).map(toRow);
  const builtinRows = listed.filter(({ isOwn }) => !isOwn).map(toRow);
  return (
    <>
      <PageIntro text={t('skills.text')}>
        <SearchField label={t('skills.search')} value={query} onChange={setQuery} />
      </PageIntro>
      {query && listed.length === 0 && <EmptyState icon={SearchX} title={t('skills.noMatch')} />}
      {(!query || ownRows.length > 0) && (
        <List label={t('skills.own')}>
          {ownRows.length > 0 ? (
            ownRows
          ) : (
            <ListRow title={t('skills.own.none')} text={t('skills.own.none.text')} />
          )}
        </List>
      )}
      {builtinRows.length > 0 && <List label={t('skills.builtin')}>{builtinRows}</List>}
      {opened && <SkillDialog skill={opened} onClose={() => setOpened(undefined)} />}
    </>
  );
}

function SkillRow({ skill, onOpen }: { skill: ListedSkill; onOpen: () => void }) {
  const { title, description, isOn } = skill;
  const change = useSwitchSkill(skill);
  return (
    <ListRow title={title} text={firstSentence(description)} onOpen={onOpen}>
      <Switch
        label={title}
        isOn={change.isPending ? change.variables : isOn}
        onChange={(next) => change.mutate(next)}
      />
    </ListRow>
  );
}

function firstSentence(text: string): string {
  return /^.+?[.。](?=\s|$)/.exec(text)?.[0] ?? text;
}
