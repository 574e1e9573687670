import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useEffect } from 'react';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { usePageTracking } from '#renderer/platform/identity/use-page-tracking.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { WORKBENCH_EVENTS } from '#shared/tracking-events/workbench.ts';
import { NO_UPDATE_SOURCE } from '#shared/updates/update-query.ts';
import { type AppUpdateState, AppUpdateStateType as Type } from '#shared/updates/update-state.ts';
import { appUpdateStateAtom } from './update-state.ts';

/** Shows what the updater does, and lets the user check, restart, and switch off automatic checks. */
export default function UpdatesSection() {
  const state = useAtomValue(appUpdateStateAtom);
  const act = useMutation({
    mutationFn: (run: () => Promise<unknown>) => run(),
  });
  const isBusy = act.isPending || state?.type === Type.CheckingForUpdates;
  const desktop = getDesktopApi();
  const next = nextStep(state);
  return (
    <SettingsGroup title={t('updates.title')}>
      <SettingsRow title={t('updates.title')} text={describe(state)}>
        {next ? (
          <Button kind="primary" isBusy={isBusy} onClick={() => act.mutate(next.run)}>
            {t(next.label)}
          </Button>
        ) : (
          <Button
            disabled={!state || state.type === Type.Disabled}
            isBusy={isBusy}
            onClick={() => act.mutate(async () => desktop.runMenuStyleUpdateCheck?.())}
          >
            {t('updates.check')}
          </Button>
        )}
      </SettingsRow>
      <AutoUpdateSetting />
    </SettingsGroup>
  );
}

function AutoUpdateSetting() {
  const { debug } = useRpc();
  const queryClient = useQueryClient();
  const query = debug.getAutoUpdateEnabled.queryOptions();
  const { data } = useQuery(query);
  const track = usePageTracking();
  const reportResult = (enabled: boolean, result: 'success' | 'failed'): void =>
    track({ event_type: WORKBENCH_EVENTS.SETTINGS_AUTO_UPDATE_RESULT, enabled, result });
  const change = useMutation({
    ...debug.setAutoUpdateEnabled.mutationOptions(),
    meta: { showsFailure: true },
    onMutate: ({ enabled }) =>
      track({ event_type: WORKBENCH_EVENTS.SETTINGS_AUTO_UPDATE_TOGGLE_CLK, enabled }),
    onSuccess(setting, { enabled }) {
      queryClient.setQueryData(query.queryKey, setting);
      reportResult(enabled, 'success');
    },
    onError(error, { enabled }) {
      reportResult(enabled, 'failed');
      showErrorToast(error);
    },
  });
  useEffect(() => track({ event_type: WORKBENCH_EVENTS.SETTINGS_AUTO_UPDATE_EXP }), [track]);
  const title = t('debugAutoUpdate.label');
  return (
    <SettingsRow title={title} text={t('debugAutoUpdate.description')}>
      <Switch
        label={title}
        isOn={data?.enabled ?? true}
        isDisabled={!data || change.isPending}
        onChange={(enabled) => change.mutate({ enabled })}
      />
    </SettingsRow>
  );
}

interface NextStep {
  label: 'updates.download' | 'updates.restart' | 'updates.showInstaller';
  run: () => Promise<unknown>;
}

/** Returns what brings the offered update on its way. Without one, the user can only look for another. */
function nextStep(state: AppUpdateState | undefined): NextStep | undefined {
  const desktop = getDesktopApi();
  if (state?.type === Type.AvailableForDownload)
    return { label: 'updates.download', run: async () => desktop.downloadUpdate?.() };
  if (state?.type === Type.Ready)
    return { label: 'updates.restart', run: async () => desktop.installUpdate?.() };
  if (state?.type !== Type.ReinstallRequired) return undefined;
  const { canRevealInstaller, reinstallUrl } = state;
  if (canRevealInstaller)
    return { label: 'updates.showInstaller', run: async () => desktop.revealInstallerPackage?.() };
  return reinstallUrl
    ? { label: 'updates.download', run: () => openExternal(reinstallUrl) }
    : undefined;
}

function describe(state: AppUpdateState | undefined): string {
  switch (state?.type) {
    case undefined:
      return t('updates.unknown');
    case Type.Disabled:
      return t('updates.notPackaged');
    case Type.Idle:
      return state.notAvailable || state.explicit
        ? t('updates.none', { version: state.policy.currentVersion })
        : t('updates.unknown');
    case Type.CheckingForUpdates:
      return t('updates.checking');
    case Type.CheckUnavailable:
      if (state.code === NO_UPDATE_SOURCE) return t('updates.noSource');
      return t(signInCodes.has(state.code) ? 'updates.signedOut' : 'updates.unavailable');
    case Type.CheckRejected:
      return t('updates.rejected');
    case Type.Error:
      return t(failures[state.code ?? ''] ?? 'updates.failed', { reason: state.message });
    case Type.AvailableForDownload:
      return t('updates.available', { version: state.update.version });
    case Type.Downloading: {
      const { version } = state.update;
      const { percent = 0, installing } = state.progress ?? {};
      if (installing) return t('updates.installing', { version });
      return t('updates.downloading', { version, percent: Math.floor(percent) });
    }
    case Type.Ready:
      return `${t('updates.ready', { version: state.update.version })}. ${t('updates.ready.text')}`;
    case Type.Restarting:
      return t('updates.restarting');
    case Type.ReinstallRequired:
      return t(state.hasStartedInstaller ? 'updates.installerStarted' : 'updates.reinstall');
  }
}

const failures: Readonly<
  Record<string, 'updates.rejected' | 'updates.diskFull' | 'updates.interrupted'>
> = {
  package_signature_failed: 'updates.rejected',
  download_checksum_mismatch: 'updates.rejected',
  download_disk_full: 'updates.diskFull',
  download_network_error: 'updates.interrupted',
  download_timeout: 'updates.interrupted',
  download_http_error: 'updates.interrupted',
};
const signInCodes = new Set(['authentication_failed', 'identity_scope_unavailable']);
