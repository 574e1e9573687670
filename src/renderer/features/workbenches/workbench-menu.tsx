import { useQuery } from '@tanstack/react-query';
import { PanelsTopLeft } from 'lucide-react';
import { newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { QuietMenu } from '#renderer/platform/composer/quiet-menu.tsx';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { workbenchesFlag } from '#shared/workbenches/flag.ts';

/** Chooses the workbench of a new task. It is hidden while none is installed. */
export default function WorkbenchMenu() {
  return useFeatureFlag(workbenchesFlag) && <NewTaskWorkbench />;
}

function NewTaskWorkbench() {
  const [{ workbenchId }, setDraft] = useDraft(newTaskDraft);
  return (
    <InstalledWorkbenches
      value={workbenchId}
      onChange={(id) => setDraft((now) => ({ ...now, workbenchId: id }))}
    />
  );
}

interface InstalledWorkbenchesProps {
  value: string | undefined;
  /** Shows only the icon where there is little room. */
  isShort?: boolean;
  onChange: (id: string | undefined) => void;
}

/** Offers the installed workbenches that are on. */
export function InstalledWorkbenches({ value, isShort, onChange }: InstalledWorkbenchesProps) {
  const { workbenches } = useRpc();
  const localized = useLocalized();
  const list = useQuery({ ...workbenches.getAll.queryOptions({}), refetchOnMount: 'always' });
  const usable = (list.data ?? []).filter(({ enabled }) => enabled);
  if (usable.length === 0) return null;
  const chosen = usable.find(({ manifest }) => manifest.id === value)?.manifest;
  return (
    <QuietMenu
      label={t('home.workbench')}
      value={chosen ? localized(chosen.name, chosen.nameZh) : t('home.noWorkbench')}
      icon={PanelsTopLeft}
      isShort={isShort}
      isUsual={!chosen}
      entries={[
        { label: t('home.noWorkbench'), isChecked: !chosen, onSelect: () => onChange(undefined) },
        ...usable.map(({ manifest: { id, name, nameZh, description, descriptionZh } }) => ({
          label: localized(name, nameZh),
          description: localized(description, descriptionZh) || undefined,
          isChecked: id === chosen?.id,
          onSelect: () => onChange(id),
        })),
        'separator',
        {
          label: t('home.moreWorkbenches'),
          onSelect: () => void mainNavigation.navigate({ type: 'workbench-market' }),
        },
      ]}
    />
  );
}
