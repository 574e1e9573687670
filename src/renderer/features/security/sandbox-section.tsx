import { useMutation, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { HostProgramsGroup } from './host-programs-group.tsx';
import { ManagedSwitch } from './managed-switch.tsx';
import { SandboxProblem } from './sandbox-problem.tsx';
import { SandboxToggleCard } from './sandbox-toggle-card.tsx';
import { useSecurityCenterTracking } from './security-tracking.ts';

function useSandboxSettings() {
  const { sandbox, agent } = useRpc();
  const queryClient = useQueryClient();
  // The permission modes on offer depend on the sandbox.
  const onSettled = () =>
    Promise.all([
      queryClient.invalidateQueries(sandbox.getStatus.queryFilter()),
      queryClient.invalidateQueries(agent.getMode.queryFilter()),
    ]);
  return {
    status: useSuspenseQuery(sandbox.getStatus.queryOptions()).data,
    setEnabled: useMutation({
      ...sandbox.setEnabled.mutationOptions(),
      onSuccess({ success, reason }) {
        if (!success) toast.error(t('securityCenter.sandbox.failed'), { description: reason });
      },
      onSettled,
    }),
    setStrictRead: useMutation({ ...sandbox.setStrictReadControl.mutationOptions(), onSettled }),
    dismissPrompt: useMutation({ ...sandbox.dismissElevationPrompt.mutationOptions(), onSettled }),
  };
}

export default function SandboxSection() {
  const { status, setEnabled, setStrictRead, dismissPrompt } = useSandboxSettings();
  const { supported, available, unavailableReason } = status.sandbox;
  const tracking = useSecurityCenterTracking();
  const isOn = status.environment === 'vzx';
  const strictRead = t('securityCenter.strictRead.title');
  const changeSandbox = async (enabled: boolean): Promise<void> => {
    const { success, reason } = await setEnabled.mutateAsync({ enabled });
    if (!success) throw new Error(reason);
  };
  const promptActions = (
    <>
      <Button isBusy={setEnabled.isPending} onClick={() => setEnabled.mutate({ enabled: true })}>
        {t('securityCenter.sandbox.setUp')}
      </Button>
      <Button onClick={() => dismissPrompt.mutate()}>{t('securityCenter.sandbox.notNow')}</Button>
    </>
  );
  return (
    <>
      {status.elevationPrompt && (
        <Notice tone="info" action={promptActions}>
          {t('securityCenter.sandbox.elevation')}
        </Notice>
      )}
      {!status.isTried && <Notice tone="info">{t('securityCenter.sandbox.untried')}</Notice>}
      <SandboxToggleCard
        checked={isOn}
        disabled={setEnabled.isPending || (!isOn && !supported)}
        managed={status.managedByPolicy}
        isBroken={!available}
        onCheckedChange={(enabled) =>
          void tracking.setting('sandbox', isOn, enabled, () => changeSandbox(enabled))
        }
      >
        {!available && (
          <SandboxProblem reason={unavailableReason} remedy={status.remedy} isRequired={isOn} />
        )}
        {isOn && available && (
          <SettingsRow title={strictRead} text={t('securityCenter.strictRead.description')}>
            <ManagedSwitch
              feature={strictRead}
              label={strictRead}
              isOn={status.strictReadControl.enabled}
              isManaged={status.strictReadControl.managed}
              onChange={(enabled) =>
                void tracking.setting('vzx_strict_read_control', !enabled, enabled, () =>
                  setStrictRead.mutateAsync({ enabled }),
                )
              }
            />
          </SettingsRow>
        )}
      </SandboxToggleCard>
      {isOn && available && <HostProgramsGroup />}
    </>
  );
}
