import { Lightbulb } from 'lucide-react';
import { useEffect } from 'react';
import { Card } from '#renderer/platform/design/card.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import type { SkillSuggestion } from '#shared/memory/awareness-records.ts';
import { reviewPatch, suggestsSkills, useMemorySettings } from '../use-memory-settings.ts';
import { SuggestionRow } from './suggestion-row.tsx';
import { useLastSeen } from './suggestion-hint.tsx';
import { useFinishedSuggestions, useOpenSuggestions } from './use-suggestions.ts';

export function SuggestionsTab() {
  const { suggestions } = useOpenSuggestions();
  const { settings, change } = useMemorySettings();
  return (
    <>
      <SettingsGroup>
        <SettingsRow title={t('memory.suggest')} text={t('memory.suggest.text')}>
          <Switch
            label={t('memory.suggest')}
            isOn={suggestsSkills(settings)}
            isDisabled={!settings.awarenessEnabled}
            onChange={(skills) => change(reviewPatch(settings, { skills }))}
          />
        </SettingsRow>
      </SettingsGroup>
      {suggestions ? (
        <SuggestionList suggestions={suggestions} />
      ) : (
        <SkeletonLines label={t('design.loading')} />
      )}
    </>
  );
}

function SuggestionList({ suggestions }: { suggestions: readonly SkillSuggestion[] }) {
  useFinishedSuggestions(suggestions);
  const [lastSeen, setLastSeen] = useLastSeen();
  const newest = Math.max(0, ...suggestions.map(({ createdAt }) => createdAt.getTime()));
  useEffect(() => {
    if (newest > lastSeen) setLastSeen(newest);
  }, [newest, lastSeen, setLastSeen]);
  if (suggestions.length === 0) {
    return (
      <EmptyState
        icon={Lightbulb}
        title={t('memory.suggestions.empty')}
        text={t('memory.suggestions.empty.text')}
      />
    );
  }
  return (
    <Card>
      <ul aria-label={t('memory.tab.skills')} className="divide-y divide-line">
        {suggestions.map((suggestion) => (
          <SuggestionRow key={suggestion.id} suggestion={suggestion} />
        ))}
      </ul>
    </Card>
  );
}
