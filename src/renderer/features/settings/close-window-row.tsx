import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsChoice } from '#renderer/platform/workbench/settings-row.tsx';

/** Lets the user choose what closing the last window does. */
export function CloseWindowRow() {
  const { power } = useRpc();
  const queryClient = useQueryClient();
  const query = power.getCloseWindowAction.queryOptions();
  const { data: action = 'ask' } = useQuery(query);
  const change = useMutation({
    ...power.setCloseWindowAction.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(query),
  });
  return (
    <SettingsChoice
      title={t('settings.closeWindow')}
      text={t('settings.closeWindow.text')}
      value={action}
      options={[
        { value: 'ask', label: t('settings.closeWindow.ask') },
        { value: 'minimize', label: t('settings.closeWindow.minimize') },
        { value: 'quit', label: t('settings.closeWindow.quit') },
      ]}
      onChange={(value) => change.mutate({ action: value })}
    />
  );
}
