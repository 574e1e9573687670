import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

export default function NotificationSection() {
  const { desktopPresence } = useRpc();
  const queryClient = useQueryClient();
  const query = desktopPresence.areNotificationsEnabled.queryOptions();
  const { data: isOn = true } = useQuery(query);
  const change = useMutation({
    ...desktopPresence.setNotificationsEnabled.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(query),
  });
  const title = t('notifications.setting');
  return (
    <SettingsGroup>
      <SettingsRow title={title} text={t('notifications.setting.text')}>
        <Switch label={title} isOn={isOn} onChange={(isEnabled) => change.mutate({ isEnabled })} />
      </SettingsRow>
    </SettingsGroup>
  );
}
