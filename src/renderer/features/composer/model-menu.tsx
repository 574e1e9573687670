import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { MenuEntry } from '#renderer/platform/design/menu.tsx';
import { QuietMenu } from './quiet-menu.tsx';

interface ModelMenuProps {
  /** The key of the model; the first one is the one that is taken without a choice. */
  modelKey: string | undefined;
  onChange: (modelKey: string) => void;
}

export function ModelMenu({ modelKey, onChange }: ModelMenuProps) {
  const { agent } = useRpc();
  const list = useQuery(agent.listModels.queryOptions());
  const models = list.data?.models ?? [];
  const current = models.find(({ key }) => key === modelKey) ?? models[0];
  if (!current) return null;
  return (
    <QuietMenu
      align="end"
      label={t('composer.model')}
      value={current.displayName}
      entries={models.map((model): MenuEntry => ({
        label: model.displayName,
        description: model.isVl ? undefined : t('composer.model.noImages'),
        isChecked: model === current,
        onSelect: () => onChange(model.key),
      }))}
    />
  );
}
