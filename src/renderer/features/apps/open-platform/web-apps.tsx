import { useMutation, useQuery } from '@tanstack/react-query';
import { Globe } from 'lucide-react';
import { useOpenWebApp } from '#renderer/platform/app-views/window-launch.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MarketIcon } from '#renderer/platform/market/market-icon.tsx';
import type { WebAppRegistration } from '#shared/apps/open-platform.ts';
import { openPlatformFailures } from './use-open-platform.tsx';

/** Lists the web applications that the user has added, if there are any. */
export function WebApps() {
  const { openPlatformApps } = useRpc();
  const open = useOpenWebApp();
  // Without the open platform there are none.
  const list = useQuery(openPlatformApps.listWeb.queryOptions());
  const remove = useMutation({
    meta: { showsFailure: true },
    mutationFn: ({ appId, revision }: WebAppRegistration) =>
      openPlatformApps.removeWeb.mutate({ appId, revision }),
    onSuccess: ({ warnings }) => {
      if (warnings.length > 0) toast.warning(t('openPlatform.withdraw.pending'));
    },
    onError: (error) => showErrorToast(error, openPlatformFailures),
    onSettled: () => list.refetch(),
  });
  const ask = async (app: WebAppRegistration): Promise<void> => {
    const question = {
      title: t('openPlatform.web.remove', { name: app.name }),
      action: t('openPlatform.web.removeAction'),
      isDangerous: true,
    };
    if (await confirm(question)) remove.mutate(app);
  };
  if (!list.data?.length) return null;
  return (
    <List label={t('openPlatform.web')}>
      {list.data.map((app) => (
        <ListRow
          key={app.appId}
          picture={<MarketIcon url={app.iconUrl} fallback={Globe} />}
          title={app.name}
          text={new URL(app.url).host}
          onOpen={() => void open(app).catch(showErrorToast)}
        >
          <Button
            size="small"
            aria-label={t('apps.openNamed', { name: app.name })}
            onClick={() => void open(app).catch(showErrorToast)}
          >
            {t('apps.open')}
          </Button>
          <Button size="small" isBusy={remove.isPending} onClick={() => void ask(app)}>
            {t('openPlatform.web.removeAction')}
          </Button>
        </ListRow>
      ))}
    </List>
  );
}
