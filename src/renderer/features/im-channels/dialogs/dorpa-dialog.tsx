import { useMutation, useSuspenseQuery } from '@tanstack/react-query';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { channelFailures } from '../channel-failures.ts';
import { useRefreshChannels } from '../use-refresh-channels.ts';

/** Switches the robot for employees on and off, or says why it is not available. */
export function DorpaDialog({ onClose }: { onClose: () => void }) {
  const { channels } = useRpc();
  const refresh = useRefreshChannels();
  const { data: config } = useSuspenseQuery(channels.getDorpaConfig.queryOptions());
  const { data: eligibility } = useSuspenseQuery(channels.checkDorpaEligibility.queryOptions());
  const save = useMutation({
    ...channels.saveDorpaConfig.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: refresh,
    onError: (error) => showErrorToast(error, channelFailures),
  });
  const isOn = save.isPending ? save.variables.enabled : (config?.enabled ?? false);
  const title = t('channels.dorpaDialog.on');
  return (
    <Dialog
      isOpen
      title={t('channels.dorpa.label')}
      description={t('channels.dorpaDialog.text')}
      onClose={onClose}
    >
      {!eligibility.eligible && (
        <Notice tone="warning">{t(`channels.dorpaDialog.${eligibility.reason}`)}</Notice>
      )}
      <SettingsGroup>
        <SettingsRow title={title}>
          <Switch
            label={title}
            isOn={isOn}
            isDisabled={!eligibility.eligible && !isOn}
            onChange={(enabled) => save.mutate({ enabled })}
          />
        </SettingsRow>
      </SettingsGroup>
    </Dialog>
  );
}
