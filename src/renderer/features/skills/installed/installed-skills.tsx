import { useQuery } from '@tanstack/react-query';
import { SearchX } from 'lucide-react';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SubmissionSummary } from '../submission/submission-summary.tsx';
import { useSwitchSkill } from '../use-skill-changes.ts';
import { usePluginSkills } from './use-plugin-skills.ts';
import { type InstalledSkillEntry, useListedSkills } from './use-listed-skills.ts';

interface InstalledSkillsProps {
  search: string;
  onOpen: (folderName: string) => void;
  /** Receives the id of a plugin's skill. */
  onOpenOfPlugin: (id: string) => void;
}

/** Lists the user's own skills and the built-in ones, each with its switch. */
export function InstalledSkills({ search, onOpen, onOpenOfPlugin }: InstalledSkillsProps) {
  const { skills } = useRpc();
  const lists = [
    useQuery(skills.list.queryOptions()),
    useQuery(skills.listBuiltin.queryOptions()),
  ] as const;
  const matches = ({ title, description }: { title: string; description: string }): boolean =>
    `${title}\n${description}`.toLowerCase().includes(search.trim().toLowerCase());
  const listed = useListedSkills().filter(matches);
  const ofPlugins = usePluginSkills().filter(matches);
  const toRow = (entry: InstalledSkillEntry) => (
    <SkillRow key={entry.folderName} entry={entry} onOpen={() => onOpen(entry.folderName)} />
  );
  const isOfOrganisation = ({ origin }: InstalledSkillEntry): boolean => origin === 'enterprise';
  const organisationRows = listed.filter(isOfOrganisation).map(toRow);
  const ownRows = listed.filter((entry) => entry.isOwn && !isOfOrganisation(entry)).map(toRow);
  const builtinRows = listed.filter(({ isOwn }) => !isOwn).map(toRow);
  const failed = lists.find(({ isLoadingError }) => isLoadingError);
  if (failed) return <ErrorState error={failed.error} onRetry={() => void failed.refetch()} />;
  if (lists.some(({ isPending }) => isPending)) {
    return <SkeletonLines label={t('design.loading')} />;
  }
  if (search && listed.length + ofPlugins.length === 0) {
    return <EmptyState icon={SearchX} title={t('skills.noMatch')} />;
  }
  return (
    <>
      {!search && <SubmissionSummary />}
      {(!search || ownRows.length > 0) && (
        <List label={t('skills.own')}>
          {ownRows.length > 0 ? (
            ownRows
          ) : (
            <ListRow title={t('skills.own.none')} text={t('skills.own.none.text')} />
          )}
        </List>
      )}
      {organisationRows.length > 0 && (
        <List label={t('skills.ofOrganisation')}>{organisationRows}</List>
      )}
      {ofPlugins.length > 0 && (
        <List label={t('skills.ofPlugins')}>
          {ofPlugins.map(({ id, title, description, pluginName }) => (
            <ListRow
              key={id}
              title={title}
              text={`${pluginName} · ${firstSentence(description)}`}
              onOpen={() => onOpenOfPlugin(id)}
            />
          ))}
        </List>
      )}
      {builtinRows.length > 0 && <List label={t('skills.builtin')}>{builtinRows}</List>}
    </>
  );
}

function SkillRow({ entry, onOpen }: { entry: InstalledSkillEntry; onOpen: () => void }) {
  const { title, description, isOn, newVersion } = entry;
  const change = useSwitchSkill(entry);
  return (
    <ListRow title={title} text={firstSentence(description)} onOpen={onOpen}>
      {newVersion && <Status tone="warning">{t('skills.updateAvailable')}</Status>}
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
