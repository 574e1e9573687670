import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useAppName } from '#renderer/platform/locale/use-app-name.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import type { InstalledAppItem, SelectedAppPackage } from '#shared/apps/installed-apps.ts';
import type { LocalizedText } from '#shared/apps/structure.ts';
import { useRefreshApps } from './app-operations.ts';

/** Loads the installed applications, and again whenever one of them changes. */
export function useInstalledApps() {
  const { apps } = useRpc();
  const refresh = useRefreshApps();
  useSubscription(apps.onChanged, undefined, { onData: () => void refresh() });
  return useQuery(apps.listInstalled.queryOptions());
}

/** Returns a function that names the application in a package that is not installed yet. */
export function usePackageName(): (file: Pick<SelectedAppPackage, 'appId' | 'manifest'>) => string {
  const nameOf = useAppName();
  return ({ appId, manifest: { name, displayName } }) =>
    nameOf({
      name: typeof name === 'string' ? name : appId,
      displayName: displayName as LocalizedText | undefined,
    });
}

/** The applications whose withdrawn signature the user knows about. */
const reported = new Set<string>();

/** Warns once about each application whose signature was withdrawn after its installation. */
export function useRevokedKeyNotices(apps: readonly InstalledAppItem[]): void {
  const nameOf = useAppName();
  useEffect(() => {
    for (const app of apps) {
      const { appId, installationId, revision, originVerification } = app;
      if (originVerification?.reason !== 'revoked-key') continue;
      const key = JSON.stringify([appId, installationId, revision, originVerification.kid]);
      if (reported.has(key)) continue;
      reported.add(key);
      toast.warning(t('apps.originVerification.revokedWarning', { name: nameOf(app) }));
    }
  });
}
