import { useQuery } from '@tanstack/react-query';
import type { CloudCapabilities } from '#shared/cloud-tasks/task-list.ts';
import { QuietMenu } from '../composer/quiet-menu.tsx';
import type { MenuEntry } from '../design/menu.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';

interface BackgroundModelMenuProps extends Pick<CloudCapabilities, 'scope'> {
  /** The chosen model. Without one, the service uses its default. */
  modeId: string | undefined;
  onChange: (modeId: string) => void;
}

/** Selects the model of a task in the background. One that is gone is replaced only by the user. */
export function BackgroundModelMenu({ scope, modeId, onChange }: BackgroundModelMenuProps) {
  const { data: modes = [] } = useQuery(useRpc().cloudTasks.models.queryOptions({ scope }));
  const standard = modes.find((each) => each.is_default) ?? modes[0];
  const current = modeId === undefined ? standard : modes.find(({ mode }) => mode === modeId);
  if (!standard) return null;
  return (
    <QuietMenu
      align="end"
      label={t('composer.model')}
      value={current?.name ?? t('cron.form.model.gone')}
      isWarning={!current}
      entries={modes.map((each): MenuEntry => ({
        label: each.name,
        description: each.description,
        isChecked: each === current,
        onSelect: () => onChange(each.mode),
      }))}
    />
  );
}
