import { useMutation } from '@tanstack/react-query';
import { AppWindow } from 'lucide-react';
import { useOpenApp } from '#renderer/platform/app-views/window-launch.ts';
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

/** Returns the menu entry that shows an application by itself, with a conversation with its agent. */
export function openPageEntries({
  appId,
  launch,
}: Pick<InstalledAppItem, 'appId' | 'launch'>): MenuEntry[] {
  if (launch.status !== 'ready') return [];
  const open = (): void => void mainNavigation.navigate({ type: 'nkapp', appId });
  return [{ icon: AppWindow, label: t('apps.openPage'), onSelect: open }];
}

/** Shows an application beside the task that the user was in. */
export function OpenAppButton({ appId, name, isPrimary }: OpenAppButtonProps) {
  const open = useMutation({
    mutationFn: useOpenApp(),
    onError: (error) => showErrorToast(error, appFailures),
  });
  return (
    <Button
      size={isPrimary ? 'normal' : 'small'}
      kind={isPrimary ? 'primary' : 'secondary'}
      isBusy={open.isPending}
      aria-label={t('apps.openNamed', { name })}
      onClick={() => open.mutate({ appId })}
    >
      {t('apps.open')}
    </Button>
  );
}
