import { useQuery } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { listedPermissions } from '#shared/mcp/recommended.ts';
import { WORKBENCH_EVENTS } from '#shared/tracking-events/workbench.ts';

const pollIntervalMs = 3000;

/** Shows what the operating system allows, and follows changes that the user makes there. */
export default function PermissionsSettingsPage() {
  const { app, permissions } = useRpc();
  const { data, error, refetch } = useQuery({
    ...permissions.checkAll.queryOptions(),
    refetchInterval: pollIntervalMs,
  });
  const trackView = useEffectEvent(() => {
    const view = { tab_name: 'permissions', permission_count: listedPermissions.length };
    app.trackPageEvent.mutate({ event_type: WORKBENCH_EVENTS.TAB_VIEW, ...view }).catch(() => {});
  });
  useEffect(() => trackView(), []);
  if (!data && error) return <ErrorState error={error} onRetry={() => void refetch()} />;
  if (!data) return <SkeletonLines label={t('design.loading')} />;
  return (
    <>
      <h3 className="mb-1 font-medium">{t('permissions.title')}</h3>
      <PageIntro text={t('permissions.description')} />
      <SettingsGroup>
        {listedPermissions.map((type) => (
          <SettingsRow
            key={type}
            title={t(`permissions.system.${type}`)}
            text={t(`permissions.system.${type}.text`)}
          >
            <Status tone={data.results[type] ? 'ok' : 'off'}>
              {t(
                data.results[type] ? 'permissions.system.granted' : 'permissions.system.notGranted',
              )}
            </Status>
          </SettingsRow>
        ))}
      </SettingsGroup>
    </>
  );
}
