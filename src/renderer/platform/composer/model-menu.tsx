import { Cpu } from 'lucide-react';
import { useCurrentModel, useWatchModels } from '../models/use-current-model.ts';
import { useModelOffers } from '../models/use-model-offers.ts';
import { useFeatureFlag } from '../configuration/feature-flags.ts';
import { useHasSettingsPage } from '../workbench/window-layout.ts';
import { t } from '../locale/t.ts';
import type { MenuEntry } from '../design/menu.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '../workbench/commands.ts';
import { QuietMenu } from './quiet-menu.tsx';

interface ModelMenuProps {
  /** The selected model. Defaults to the user's preference for new tasks. */
  modelKey: string | undefined;
  onChange: (modelKey: string) => void;
}

export function ModelMenu({ modelKey, onChange }: ModelMenuProps) {
  const { models, current } = useCurrentModel(modelKey);
  useWatchModels();
  const canAddModels = useFeatureFlag('allowCustomModels');
  const hasSettings = useHasSettingsPage('models');
  const offersOf = useModelOffers(models);
  if (!current) return null;
  // A conversation keeps its model when that is removed, and no other one takes over by itself.
  const isRemoved = modelKey !== undefined && modelKey !== current.key;
  const describe = (model: typeof current): string | undefined => {
    const limits = model.isVl ? [] : [t('composer.model.noImages')];
    return [...offersOf(model), ...limits].join(' · ') || undefined;
  };
  const addModel: MenuEntry = {
    label: t('customModels.add'),
    onSelect: () => void commandRegistry.execute(RENDERER_COMMANDS.MODEL_ADD, onChange),
  };
  const openSettings: MenuEntry = {
    label: t('composer.model.settings'),
    onSelect: () => void commandRegistry.execute(RENDERER_COMMANDS.SETTINGS_OPEN, 'models'),
  };
  return (
    <QuietMenu
      align="end"
      label={t('composer.model')}
      narrowIcon={Cpu}
      value={isRemoved ? t('errorAction.switch-model') : current.displayName}
      entries={[
        ...models.map((model): MenuEntry => ({
          label: model.displayName,
          description: describe(model),
          isChecked: model === current && !isRemoved,
          onSelect: () => onChange(model.key),
        })),
        ...(canAddModels || hasSettings ? ['separator' as const] : []),
        ...(canAddModels ? [addModel] : []),
        ...(hasSettings ? [openSettings] : []),
      ]}
    />
  );
}
