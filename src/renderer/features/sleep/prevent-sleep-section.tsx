import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

export default function PreventSleepSection() {
  const { power } = useRpc();
  const queryClient = useQueryClient();
  const query = power.isPreventSleepEnabled.queryOptions();
  const { data: isOn = false } = useQuery(query);
  // The agent may change the setting too.
  useSubscription(power.preventSleepChanges, undefined, {
    onData: () => void queryClient.invalidateQueries(query),
  });
  const change = useMutation({
    ...power.setPreventSleepEnabled.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(query),
    meta: { showsFailure: true },
  });
  const title = t('settings.preventSleep');
  const text = change.error ? 'settings.preventSleep.unavailable' : 'settings.preventSleep.text';
  return (
    <SettingsGroup>
      <SettingsRow title={title} text={t(text)}>
        <Switch label={title} isOn={isOn} onChange={(isEnabled) => change.mutate({ isEnabled })} />
      </SettingsRow>
    </SettingsGroup>
  );
}
