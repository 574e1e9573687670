import { useMutation } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { PanelRight } from 'lucide-react';
import { latestTaskAtom, useOpenApp } from '#renderer/platform/app-views/window-launch.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import type { MenuEntry } from '#renderer/platform/design/menu.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';
import { appFailures } from './app-texts.ts';

interface OpenAppButtonProps {
  appId: string;
  name: string;
  isPrimary?: boolean;
}

/** Returns the menu entry that shows an application beside the task that the user was in. */
export function useOpenBesideEntries({
  appId,
  launch,
}: Pick<InstalledAppItem, 'appId' | 'launch'>): MenuEntry[] {
  const hasTask = useAtomValue(latestTaskAtom) !== undefined;
  const open = useMutation({
    mutationFn: useOpenApp(),
    onError: (error) => showErrorToast(error, appFailures),
  });
  if (launch.status !== 'ready' || !hasTask) return [];
  return [
    { icon: PanelRight, label: t('apps.openBeside'), onSelect: () => open.mutate({ appId }) },
  ];
}

/** Shows an application by itself, with a conversation with its agent. */
export function OpenAppButton({ appId, name, isPrimary }: OpenAppButtonProps) {
  return (
    <Button
      size={isPrimary ? 'normal' : 'small'}
      kind={isPrimary ? 'primary' : 'secondary'}
      aria-label={t('apps.openNamed', { name })}
      onClick={() => mainNavigation.navigate({ type: 'nkapp', appId })}
    >
      {t('apps.open')}
    </Button>
  );
}
