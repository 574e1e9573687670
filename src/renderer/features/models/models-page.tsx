import { useMutation, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { Cpu, Plus } from 'lucide-react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useModelUpdates } from '#renderer/platform/models/use-model-updates.ts';
import { useRefreshModels } from '#renderer/platform/models/use-refresh-models.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { SettingsChoice, SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { listSelectableModels } from '#shared/models/model-list.ts';
import type { ModelPreference } from '#shared/models/model-preference.ts';
import { CustomModelList } from './custom-model-list.tsx';
import { EngineChoice } from './engine-choice.tsx';

const levelNames: Partial<Record<string, LabelKey>> = {
  off: 'settings.thinking.off',
  low: 'settings.thinking.low',
  medium: 'settings.thinking.medium',
  high: 'settings.thinking.high',
};

const unset = 'unset';

export default function ModelsPage() {
  const canAddModels = useFeatureFlag('allowCustomModels');
  return (
    <>
      <PageIntro text={t('settings.models.forNewTasks')}>
        {canAddModels && (
          <Button
            kind="primary"
            icon={Plus}
            onClick={() => void commandRegistry.execute(RENDERER_COMMANDS.MODEL_ADD)}
          >
            {t('customModels.add')}
          </Button>
        )}
      </PageIntro>
      {!canAddModels && <Notice tone="info">{t('customModels.turnedOff')}</Notice>}
      <DefaultModel />
      <CustomModelList />
    </>
  );
}

function DefaultModel() {
  const { agent, settings } = useRpc();
  const queryClient = useQueryClient();
  const models = listSelectableModels(useSuspenseQuery(agent.listModels.queryOptions()).data);
  useModelUpdates();
  const preference = useSuspenseQuery(settings.getModelPreference.queryOptions()).data;
  const change = useMutation({
    ...settings.setModelPreference.mutationOptions(),
    onMutate: (next) => {
      queryClient.setQueryData(settings.getModelPreference.queryKey(), next);
    },
    onSettled: () => queryClient.invalidateQueries(settings.getModelPreference.queryFilter()),
  });
  const { modelLevel, thinkingLevel } = preference;
  const chosen = models.find(({ key }) => key === modelLevel) ?? models[0];
  if (!chosen) return <NoModels />;
  const choose = (choice: Partial<ModelPreference>): void =>
    change.mutate({ modelLevel, thinkingLevel, ...choice });
  const levels = [
    { value: unset, label: t('settings.thinking.unset') },
    ...chosen.thinkingLevels.map((value) => {
      const name = levelNames[value];
      return { value, label: name ? t(name) : value };
    }),
  ];
  const level = levels.find(({ value }) => value === thinkingLevel)?.value ?? unset;
  return (
    <div className="mb-8">
      {chosen.modelProvider === 'practice' && (
        <Notice tone="info">{t('customModels.practice')}</Notice>
      )}
      <RadioList
        label={t('settings.models')}
        value={chosen.key}
        choices={models.map(({ key, displayName, isVl }) => ({
          value: key,
          title: displayName,
          text: isVl ? undefined : t('composer.model.noImages'),
        }))}
        onChange={(key) => choose({ modelLevel: key })}
      />
      <div className="mt-4 not-has-[button]:hidden">
        <SettingsGroup>
          {chosen.thinkingLevels.length > 0 && (
            <SettingsChoice
              title={t('settings.thinking')}
              text={t('settings.thinking.text')}
              value={level}
              options={levels}
              onChange={(value) => choose({ thinkingLevel: value === unset ? null : value })}
            />
          )}
          <EngineChoice model={chosen} />
        </SettingsGroup>
      </div>
    </div>
  );
}

function NoModels() {
  const refresh = useRefreshModels();
  return (
    <EmptyState icon={Cpu} title={t('settings.models.none')} text={t('settings.models.none.text')}>
      <Button isBusy={refresh.isPending} onClick={() => refresh.mutate()}>
        {t('common.retry')}
      </Button>
    </EmptyState>
  );
}
