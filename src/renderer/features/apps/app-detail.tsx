import { useMutation, useQuery } from '@tanstack/react-query';
import type { inferRouterOutputs } from '@trpc/server';
import { Blocks, Bug, Ellipsis, Trash2 } from 'lucide-react';
import type { AppRouter } from '#main/rpc/router.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { useFocusAfterwards } from '#renderer/platform/design/dialog-content.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatSize } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { DetailPage, DetailSection } from '#renderer/platform/market/detail-page.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';
import { AppAccessList } from './app-access.tsx';
import { AppInstallButton } from './app-market.tsx';
import { useAppOperation } from './app-operations.ts';
import { appFailures, appFailureText, describeUnavailable } from './app-texts.ts';
import { LaunchNote } from './launch-note.tsx';
import { OpenAppButton, useOpenBesideEntries } from './open-app-button.tsx';
import { PlatformUpdate, useAccountAccess } from './open-platform/platform-app.tsx';
import { AppSettingsSection } from './settings/app-settings-section.tsx';
import { useRemoveApp, useSwitchApp } from './use-app-changes.tsx';
import { useAppName } from '#renderer/platform/locale/use-app-name.ts';

interface AppDetailPageProps {
  appId: string;
  onBack: () => void;
}

/** Describes an application, and lets the user install, update, switch or remove it. */
export function AppDetailPage({ appId, onBack }: AppDetailPageProps) {
  const { apps } = useRpc();
  const nameOf = useAppName();
  // Once the description has arrived, the card that opened this page has lost the focus.
  useFocusAfterwards();
  const detail = useQuery(apps.getDetail.queryOptions({ appId }));
  if (detail.isPending) return <SkeletonLines label={t('apps.loading')} />;
  if (!detail.data) {
    if (detail.error.message === 'app-not-found') {
      return (
        <EmptyState icon={Blocks} title={t('apps.detail.gone')}>
          <Button onClick={onBack}>{t('skills.detail.back')}</Button>
        </EmptyState>
      );
    }
    return (
      <ErrorState error={detail.error} texts={appFailures} onRetry={() => void detail.refetch()} />
    );
  }
  const { installed, market, update, access } = detail.data;
  const item = market?.item;
  const name = installed ? nameOf(installed) : (item?.name ?? appId);
  const publisher = item?.publisher.name ?? installed?.author;
  const version = installed?.version ?? item?.fields.version;
  const size = installed ? undefined : item?.fields.sizeBytes;
  const availability = item?.fields.availability ?? { status: 'available' };
  const unavailable = installed ? undefined : describeUnavailable(availability);
  const notes = update?.notes ?? market?.fields.releaseNotes;
  const origin = installed?.originVerification?.origin;
  return (
    <DetailPage
      title={name}
      icon={Blocks}
      iconUrl={item?.iconUrl ?? installed?.iconUrl}
      facts={[
        publisher && t('apps.publisher', { name: publisher }),
        version && t('skills.detail.version', { version }),
        size !== undefined ? t('apps.detail.size', { size: formatSize(size) }) : undefined,
        origin && t(`apps.originVerification.${origin}`),
      ]}
      onBack={onBack}
      actions={<DetailActions appId={appId} name={name} detail={detail.data} onRemoved={onBack} />}
    >
      {installed?.originVerification?.reason === 'revoked-key' && (
        <Notice tone="warning">{t('apps.originVerification.revokedWarning', { name })}</Notice>
      )}
      {unavailable && <Notice tone="info">{unavailable.description}</Notice>}
      <FailureNotice appId={appId} />
      {installed && (
        <LaunchNote
          app={installed}
          otherwise={installed.enabled ? undefined : t('apps.disabledHint')}
        />
      )}
      <DetailSection
        title={t('skills.detail.about')}
        text={market?.description ?? item?.summary ?? installed?.description}
      />
      {installed && <DetailSection title={t('apps.use.title')} text={t('apps.use.text')} />}
      {installed && <AppSettingsSection appId={appId} />}
      {access && (
        <DetailSection title={t('apps.access')}>
          <AppAccessList access={access} />
        </DetailSection>
      )}
      {notes && (
        <DetailSection
          title={t('apps.detail.whatsNew', {
            version: update?.version ?? item?.fields.version ?? version ?? '',
          })}
        >
          <Markdown text={notes} />
        </DetailSection>
      )}
    </DetailPage>
  );
}

interface DetailActionsProps {
  appId: string;
  name: string;
  detail: inferRouterOutputs<AppRouter>['apps']['getDetail'];
  onRemoved: () => void;
}

function DetailActions({ appId, name, detail, onRemoved }: DetailActionsProps) {
  const { installed, market, update, access } = detail;
  const item = market?.item;
  const publisher = item?.publisher.name ?? installed?.author;
  const availability = item?.fields.availability ?? { status: 'available' };
  return (
    <>
      {installed && <InstalledControls app={installed} name={name} onRemoved={onRemoved} />}
      {installed?.enabled && !update && (
        <Button
          kind={installed.launch.status === 'ready' ? 'secondary' : 'primary'}
          onClick={() => startTaskWith(name)}
        >
          {t('apps.use')}
        </Button>
      )}
      {installed?.launch.status === 'ready' && (
        <OpenAppButton appId={appId} name={name} isPrimary={!update} />
      )}
      {installed && <PlatformUpdate app={installed} name={name} known={access} />}
      {(!installed || update) && (
        <AppInstallButton
          target={{ appId, name, iconUrl: item?.iconUrl, publisher }}
          installed={
            installed && { ...installed, ...(update && { availableVersion: update.version }) }
          }
          availability={availability}
          isPrimary
        />
      )}
    </>
  );
}

/** Says why the last change has failed, because the toast goes away. */
function FailureNotice({ appId }: { appId: string }) {
  const { phase, error, operation } = useAppOperation(appId) ?? {};
  if (phase !== 'error') return null;
  return <Notice tone="warning">{appFailureText(error, operation)}</Notice>;
}

function startTaskWith(name: string): void {
  const text = t('apps.use.message', { name });
  commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, text).catch(showErrorToast);
}

interface InstalledControlsProps {
  app: InstalledAppItem;
  name: string;
  onRemoved: () => void;
}

function InstalledControls({ app, name, onRemoved }: InstalledControlsProps) {
  const isBusy = useAppOperation(app.appId)?.phase === 'running';
  const change = useSwitchApp(app, name);
  const removal = useRemoveApp(onRemoved);
  const account = useAccountAccess(app, name);
  const openEntries = useOpenBesideEntries(app);
  const { apps } = useRpc();
  const debug = useMutation({
    mutationFn: () => apps.debug.mutate({ appId: app.appId }),
    onError: (error) => showErrorToast(error, appFailures),
  });
  const canDebug = app.isFromFile && app.enabled;
  return (
    <>
      {app.canUninstall && (
        <Menu
          align="end"
          entries={[
            ...openEntries,
            ...account.entries,
            ...(canDebug
              ? [{ icon: Bug, label: t('apps.debug'), onSelect: () => debug.mutate() }]
              : []),
            {
              icon: Trash2,
              label: t('apps.remove'),
              isDangerous: true,
              isDisabled: isBusy,
              onSelect: () => removal.ask(app, name),
            },
          ]}
        >
          <IconButton icon={Ellipsis} label={t('apps.detail.more', { name })} />
        </Menu>
      )}
      <Switch
        label={name}
        isOn={change.isPending ? change.variables : app.enabled}
        isDisabled={isBusy && !change.isPending}
        onChange={(next) => change.mutate(next)}
      />
      {removal.dialog}
      {account.dialog}
    </>
  );
}
