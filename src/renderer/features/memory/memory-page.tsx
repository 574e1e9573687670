import { Suspense, type ReactNode } from 'react';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { ActivityTab } from './activity/activity-tab.tsx';
import { CloudRow } from './cloud-row.tsx';
import { InstructionsTab } from './instructions/instructions-tab.tsx';
import { openMemory, useMemoryTab } from './memory-tab.ts';
import { RememberedTab } from './remembered/remembered-tab.tsx';
import { SuggestionsTab } from './suggestions/suggestions-tab.tsx';
import { useOpenSuggestions } from './suggestions/use-suggestions.ts';
import { useMemorySettings, useSwitchMemory } from './use-memory-settings.ts';

export default function MemoryPage() {
  const { settings } = useMemorySettings();
  const switchMemory = useSwitchMemory();
  const tab = useMemoryTab();
  const { pendingCount } = useOpenSuggestions();
  return (
    <>
      <PageIntro text={t('memory.text')} />
      <SettingsGroup>
        <SettingsRow title={t('memory.on')} text={t('memory.on.text')}>
          <Switch
            label={t('memory.on')}
            isOn={switchMemory.isPending ? switchMemory.variables : settings.awarenessEnabled}
            onChange={(isOn) => switchMemory.mutate(isOn)}
          />
        </SettingsRow>
        <CloudRow />
      </SettingsGroup>
      <Tabs
        label={t('memory.tabs')}
        value={tab}
        onChange={openMemory}
        tabs={[
          {
            id: 'remembered',
            label: t('memory.tab.remembered'),
            content: <Loading content={<RememberedTab />} />,
          },
          {
            id: 'instructions',
            label: t('memory.tab.instructions'),
            content: <Loading content={<InstructionsTab />} />,
          },
          {
            id: 'skills',
            label: t('memory.tab.skills'),
            badge:
              pendingCount > 0
                ? {
                    count: pendingCount,
                    label: t('memory.suggestions.new', { count: pendingCount }),
                  }
                : undefined,
            content: <SuggestionsTab />,
          },
          {
            id: 'activity',
            label: t('memory.tab.activity'),
            content: <Loading content={<ActivityTab />} />,
          },
        ]}
      />
    </>
  );
}

/** Keeps the tabs in place while the content of one loads. */
function Loading({ content }: { content: ReactNode }) {
  return <Suspense fallback={<SkeletonLines label={t('design.loading')} />}>{content}</Suspense>;
}
