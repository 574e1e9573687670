import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

type SaveResult = Awaited<ReturnType<RpcApi['settings']['saveVmBackend']['mutate']>>;

interface Prerequisites {
  hypervEnabled: boolean;
  hypervReason?: string;
  serviceInstalled: boolean;
}

export function VmBackendPanel({ isOn }: { isOn: boolean }) {
  const { settings, sandbox } = useRpc();
  const queryClient = useQueryClient();
  const [missing, setMissing] = useState<Prerequisites>();

  async function handleVmBackendSaved(
    result: SaveResult,
    { enabled }: { enabled: boolean },
  ): Promise<void> {
    if (result.success) {
      queryClient.setQueryData(settings.getVmBackend.queryOptions().queryKey, enabled);
      await Promise.all([
        queryClient.invalidateQueries(settings.getVmBackend.queryFilter()),
        queryClient.invalidateQueries(sandbox.getStatus.queryFilter()),
      ]);
      toast.success(t('vm.saved'));
    } else if (result.error === 'prerequisites_needed') {
      const { enabled: hypervEnabled = true, reason } = result.hypervStatus ?? {};
      setMissing({
        hypervEnabled,
        hypervReason: hypervEnabled ? undefined : reason,
        serviceInstalled: result.serviceInstalled ?? false,
      });
    } else {
      toast.error(t('vm.saveFailed'));
    }
  }

  const save = useMutation({
    ...settings.saveVmBackend.mutationOptions(),
    onSuccess: handleVmBackendSaved,
  });
  return (
    <SettingsGroup>
      <SettingsRow title={t('vm.title')}>
        <Switch
          label={t('vm.title')}
          isOn={isOn}
          isDisabled={save.isPending}
          onChange={(enabled) => save.mutate({ enabled })}
        />
      </SettingsRow>
      {missing && (
        <Dialog
          isOpen
          onClose={() => setMissing(undefined)}
          title={t('vm.prerequisites.title')}
          description={missing.hypervReason}
        >
          <Status tone={missing.hypervEnabled ? 'ok' : 'error'}>
            {t(`vm.prerequisites.hyperv.${missing.hypervEnabled ? 'on' : 'off'}`)}
          </Status>
          <Status tone={missing.serviceInstalled ? 'ok' : 'error'}>
            {t(`vm.prerequisites.service.${missing.serviceInstalled ? 'on' : 'off'}`)}
          </Status>
        </Dialog>
      )}
    </SettingsGroup>
  );
}
