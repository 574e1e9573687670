import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

export function PromptSuggestionsRow() {
  const { getSettings, setEnabled } = useRpc().promptSuggestions;
  const queryClient = useQueryClient();
  const { data: settings } = useQuery(getSettings.queryOptions());
  const change = useMutation({
    ...setEnabled.mutationOptions(),
    onSuccess: () => queryClient.invalidateQueries(getSettings.queryFilter()),
  });
  if (!settings?.isAvailable) return null;
  const title = t('suggestion.setting');
  return (
    <SettingsRow title={title} text={t('suggestion.setting.text')}>
      <Switch label={title} isOn={settings.isOn} onChange={(isOn) => change.mutate({ isOn })} />
    </SettingsRow>
  );
}
