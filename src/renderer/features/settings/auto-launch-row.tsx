import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

/** Lets the user have the application started at login, where the system can do that. */
export function AutoLaunchRow() {
  const { power } = useRpc();
  const queryClient = useQueryClient();
  const query = power.getAutoLaunch.queryOptions();
  const { isSupported, isEnabled = false } = useQuery(query).data ?? {};
  const change = useMutation({
    ...power.setAutoLaunch.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(query),
  });
  if (!isSupported) return null;
  const title = t('settings.autoLaunch');
  return (
    <SettingsRow title={title} text={t('settings.autoLaunch.text')}>
      <Switch
        label={title}
        isOn={isEnabled}
        onChange={(isOn) => change.mutate({ isEnabled: isOn })}
      />
    </SettingsRow>
  );
}
