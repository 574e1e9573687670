import { Button } from '#renderer/platform/design/button.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { learnsFromTasks, reviewPatch, useMemorySettings } from '../use-memory-settings.ts';
import { ActivityChart } from './activity-chart.tsx';
import { ActivityList } from './activity-list.tsx';
import { useTidyUp } from './use-tidy-up.ts';

export function ActivityTab() {
  const { settings, change } = useMemorySettings();
  const tidyUp = useTidyUp();
  const { awarenessEnabled, memoryMaintenanceMode } = settings;
  const isAutomatic = memoryMaintenanceMode === 'auto';
  return (
    <>
      <SettingsGroup>
        <SettingsRow title={t('memory.tidy')} text={t('memory.tidy.text')}>
          <Button
            isBusy={tidyUp.isPending}
            disabled={!awarenessEnabled}
            onClick={() => tidyUp.mutate()}
          >
            {t('memory.tidy.now')}
          </Button>
          <Switch
            label={t('memory.tidy')}
            isOn={isAutomatic}
            isDisabled={!awarenessEnabled}
            onChange={(isOn) => change({ memoryMaintenanceMode: isOn ? 'auto' : 'manual' })}
          />
        </SettingsRow>
        <SettingsRow
          title={t('memory.learn')}
          text={t(isAutomatic ? 'memory.learn.text' : 'memory.learn.needsTidy')}
        >
          <Switch
            label={t('memory.learn')}
            isOn={isAutomatic && learnsFromTasks(settings)}
            isDisabled={!awarenessEnabled || !isAutomatic}
            onChange={(memory) => change(reviewPatch(settings, { memory }))}
          />
        </SettingsRow>
      </SettingsGroup>
      <ActivityChart />
      <ActivityList />
    </>
  );
}
