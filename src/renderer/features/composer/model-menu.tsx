import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useModelUpdates } from '#renderer/features/settings/use-model-updates.ts';
import { useRefreshModels } from '#renderer/features/settings/use-refresh-models.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { MenuEntry } from '#renderer/platform/design/menu.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { QuietMenu } from './quiet-menu.tsx';

interface ModelMenuProps {
  /** The key of the model; without one it is what the user prefers for new tasks. */
  modelKey: string | undefined;
  onChange: (modelKey: string) => void;
}

export function ModelMenu({ modelKey, onChange }: ModelMenuProps) {
  const { agent, settings } = useRpc();
  const preferred = useQuery(settings.getModelPreference.queryOptions()).data?.modelLevel;
  const list = useQuery(agent.listModels.queryOptions());
  useModelUpdates();
  const models = list.data?.models ?? [];
  const current = models.find(({ key }) => key === (modelKey ?? preferred)) ?? models[0];
  const isPractising = current?.modelProvider === 'practice';
  useWatchForRealModel(isPractising);
  if (!current) return null;
  return (
    <QuietMenu
      align="end"
      label={t('composer.model')}
      value={current.displayName}
      entries={[
        ...models.map((model): MenuEntry => ({
          label: model.displayName,
          description: model.isVl ? undefined : t('composer.model.noImages'),
          isChecked: model === current,
          onSelect: () => onChange(model.key),
        })),
        'separator',
        {
          label: t(isPractising ? 'composer.model.connect' : 'composer.model.settings'),
          onSelect: () => mainNavigation.navigate({ type: 'settings', page: 'models' }),
        },
      ]}
    />
  );
}

/** People connect a real model outside the application, and then come back. */
function useWatchForRealModel(isPractising: boolean): void {
  const { mutate } = useRefreshModels();
  useEffect(() => {
    if (!isPractising) return undefined;
    const refresh = (): void => mutate();
    refresh();
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, [isPractising, mutate]);
}
