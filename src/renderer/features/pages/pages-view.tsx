import { useMutation, useQuery } from '@tanstack/react-query';
import { Globe } from 'lucide-react';
import { useState } from 'react';
import { List } from '#renderer/platform/design/list.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { joinSentences } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import type { Hosting } from '#shared/pages/records.ts';
import { HostnameDialog } from './hostname-dialog.tsx';
import { HostnameList } from './hostname-list.tsx';
import { PageRow } from './page-row.tsx';

/** A task may have published since the last visit. */
const fresh = { refetchOnMount: 'always' } as const;

export default function PagesView() {
  const rpc = useRpc().pages;
  const list = useQuery({ ...rpc.list.queryOptions(), ...fresh });
  const { data: service } = useQuery({ ...rpc.getService.queryOptions(), ...fresh });
  const { data: hostnames } = useQuery({
    ...rpc.listHostnames.queryOptions(),
    enabled: service?.entitlements?.custom_hostname === true,
  });
  const [hostnameFor, setHostnameFor] = useState<string>();
  const { pages, usage: { total, quota } = {} } = list.data ?? {};
  return (
    <>
      <MainHeader title={t('pages.title')} />
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto w-full max-w-4xl px-6 pt-2 pb-8">
          <PageIntro text={t('pages.text')}>
            {total !== undefined && quota !== undefined && t('pages.usage', { total, quota })}
          </PageIntro>
          {service && <ServiceNotice {...service} />}
          {list.isPending && <SkeletonLines label={t('design.loading')} />}
          {list.isError && <ErrorState error={list.error} onRetry={() => void list.refetch()} />}
          {!list.isError && pages?.length === 0 && (
            <EmptyState icon={Globe} title={t('pages.empty')} text={t('pages.empty.text')} />
          )}
          {pages && pages.length > 0 && (
            <List label={t('pages.title')} isLabelHidden>
              {pages.map((page) => (
                <PageRow
                  key={page.domain}
                  page={page}
                  onAddHostname={hostnames?.capabilities.can_create ? setHostnameFor : undefined}
                />
              ))}
            </List>
          )}
          {hostnames && <HostnameList hostnames={hostnames.custom_hostnames} />}
          {service?.publishAllowed && <AutoPublishSetting />}
        </div>
      </div>
      {hostnameFor && (
        <HostnameDialog domain={hostnameFor} onClose={() => setHostnameFor(undefined)} />
      )}
    </>
  );
}

function ServiceNotice(
  service: Hosting & { publishAllowed: boolean; disabledByEnterprise: boolean },
) {
  if (!service.publishAllowed) {
    const text = service.disabledByEnterprise ? 'pages.disabledByEnterprise' : 'pages.unavailable';
    return <Notice tone="warning">{t(text)}</Notice>;
  }
  return (
    <Notice tone="info">
      {joinSentences([
        t(`pages.reach.${service.reachableFrom}`),
        !service.dynamicPages && t('pages.staticOnly'),
      ])}
    </Notice>
  );
}

function AutoPublishSetting() {
  const { pages } = useRpc();
  const setting = useQuery(pages.getAutoPublish.queryOptions());
  const change = useMutation({
    ...pages.setAutoPublish.mutationOptions(),
    onSuccess: () => setting.refetch(),
  });
  return (
    <SettingsGroup>
      <SettingsRow title={t('pages.autoPublish')} text={t('pages.autoPublish.text')}>
        <Switch
          label={t('pages.autoPublish')}
          isOn={setting.data === true}
          isDisabled={!setting.isSuccess}
          onChange={(isOn) => change.mutate(isOn)}
        />
      </SettingsRow>
    </SettingsGroup>
  );
}
