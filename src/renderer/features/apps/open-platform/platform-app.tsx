import { useQuery } from '@tanstack/react-query';
import { KeyRound } from 'lucide-react';
import type { ReactNode } from 'react';
import { useOpenWebApp } from '#renderer/platform/app-views/window-launch.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import type { MenuEntry } from '#renderer/platform/design/menu.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { AppAccess } from '#shared/apps/access.ts';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';
import { useRefreshApps } from '../app-operations.ts';
import { useOpenPlatformFlow } from './use-open-platform.tsx';

/** Returns the platform's id of an application that was installed from there. */
function platformIdOf({ installationSource }: InstalledAppItem): string | undefined {
  const id = installationSource?.appId;
  return typeof id === 'string' ? id : undefined;
}

/** Lets the user withdraw the access that an application of the open platform has to their account, or allow it again. */
export function useAccountAccess(
  app: InstalledAppItem,
  name: string,
): { entries: MenuEntry[]; dialog: ReactNode } {
  const platform = useOpenPlatformFlow();
  const appId = platformIdOf(app);
  if (appId === undefined) return { entries: [], dialog: null };
  const label = t('openPlatform.access');
  const onSelect = (): void => platform.begin({ appId, name }, 'revoke');
  return { entries: [{ icon: KeyRound, label, onSelect }], dialog: platform.dialog };
}

interface PlatformUpdateProps {
  app: InstalledAppItem;
  name: string;
  /** What the installed version may do. */
  known?: readonly AppAccess[];
}

/** Updates an application of the open platform, if there is a newer version. */
export function PlatformUpdate({ app, name, known }: PlatformUpdateProps) {
  const { openPlatformApps } = useRpc();
  const refresh = useRefreshApps();
  const appId = platformIdOf(app) ?? '';
  const detail = useQuery({
    ...openPlatformApps.detail.queryOptions({ appId }),
    enabled: appId !== '',
  });
  const { isPending, begin, dialog } = useOpenPlatformFlow({ onFinished: () => void refresh() });
  if (detail.data?.decision.action !== 'update') return null;
  return (
    <>
      <Button
        isBusy={isPending}
        aria-label={t('market.updateNamed', { name })}
        onClick={() => begin({ appId, name, ...(known && { known }) })}
      >
        {t('market.update')}
      </Button>
      {dialog}
    </>
  );
}

/** Returns a button that opens a web application which the user has added. */
export function useWebAppButton(appId: string, name: string): ReactNode {
  const { openPlatformApps } = useRpc();
  const open = useOpenWebApp();
  const list = useQuery(openPlatformApps.listWeb.queryOptions());
  const app = list.data?.find((each) => each.appId === appId);
  if (!app) return undefined;
  return (
    <Button
      size="small"
      aria-label={t('apps.openNamed', { name })}
      onClick={() => void open(app).catch(showErrorToast)}
    >
      {t('apps.open')}
    </Button>
  );
}
