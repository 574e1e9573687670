import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

/** Lets the user switch off graphics acceleration, on the systems where that can be changed. */
export function GpuAccelerationRow() {
  const { debug } = useRpc();
  const queryClient = useQueryClient();
  const query = debug.getGpuAccelerationSettings.queryOptions();
  const { enabled = false, supported } = useQuery(query).data ?? {};
  const change = useMutation({
    ...debug.setGpuAccelerationEnabled.mutationOptions(),
    onSuccess: (settings) => void queryClient.setQueryData(query.queryKey, settings),
  });
  const title = t('settings.gpu');
  const text = t(supported === false ? 'settings.gpu.unsupported' : 'settings.gpu.text');
  return (
    <SettingsRow title={title} text={text}>
      <Switch
        label={title}
        isOn={enabled}
        isDisabled={!supported}
        onChange={(isOn) => change.mutate({ enabled: isOn })}
      />
    </SettingsRow>
  );
}
