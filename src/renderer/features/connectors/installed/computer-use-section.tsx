import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import type { ComputerUseStatus } from '#shared/mcp/computer-use.ts';

/** Renders the switch that lets the agent operate the desktop, or says why this computer cannot offer that. */
export default function ComputerUseSection() {
  const { computerUse } = useRpc();
  const [status, setStatus] = useState<ComputerUseStatus>();
  const [error, setError] = useState<unknown>();
  useSubscription(computerUse.status, undefined, { onData: setStatus, onError: setError });
  const install = useMutation({
    ...computerUse.install.mutationOptions(),
    meta: { showsFailure: true },
    onError: () => toast.error(t('computerUse.failed')),
  });
  const disable = useMutation(computerUse.disable.mutationOptions());

  if (error) return <ErrorState error={error} />;
  if (!status) return null;
  const isStarting = install.isPending || status.windowsInstallState === 'installing';
  const hasStopped = status.enabled && !status.registered && !isStarting;
  return (
    <div className="mt-8">
      <SettingsGroup title={t('computerUse.group')}>
        <SettingsRow title={t('computerUse.title')} text={describe(status, isStarting)}>
          {hasStopped && (
            <Button onClick={() => install.mutate()}>{t('connectors.reconnect')}</Button>
          )}
          <Switch
            label={t('computerUse.title')}
            isOn={status.enabled || isStarting}
            isDisabled={!status.isSupported || isStarting || disable.isPending}
            onChange={(isOn) => (isOn ? install : disable).mutate()}
          />
        </SettingsRow>
      </SettingsGroup>
    </div>
  );
}

function describe(status: ComputerUseStatus, isStarting: boolean): string {
  if (status.unsupportedReason) return t(`computerUse.${status.unsupportedReason}`);
  if (isStarting) return t('computerUse.starting');
  if (status.windowsInstallState === 'failed') return t('computerUse.failed');
  return t(status.enabled && !status.registered ? 'computerUse.notRunning' : 'computerUse.text');
}
