import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

export default function CreditAlertSection() {
  const { settings } = useRpc();
  const queryClient = useQueryClient();
  const alert = useQuery(settings.getCreditAlert.queryOptions()).data;
  const change = useMutation({
    ...settings.setCreditAlert.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(settings.getCreditAlert.queryFilter()),
  });
  if (!useFeatureFlag('creditWarningEnabled') || !alert) return null;
  const saveThreshold = ({ valueAsNumber }: HTMLInputElement): void => {
    const creditThreshold = valueAsNumber >= 0 ? valueAsNumber : null;
    if (creditThreshold !== alert.creditThreshold) change.mutate({ creditThreshold });
  };
  return (
    <div className="mt-8">
      <SettingsGroup>
        <SettingsRow title={t('creditAlert.title')} text={t('creditAlert.text')}>
          <Switch
            label={t('creditAlert.title')}
            isOn={alert.creditEnabled}
            onChange={(creditEnabled) => change.mutate({ creditEnabled })}
          />
        </SettingsRow>
        <SettingsRow title={t('creditAlert.threshold')} text={t('creditAlert.threshold.text')}>
          <TextField
            isLabelHidden
            type="number"
            min={0}
            className="max-w-32"
            label={t('creditAlert.threshold')}
            disabled={!alert.creditEnabled}
            defaultValue={alert.creditThreshold ?? ''}
            onBlur={({ currentTarget }) => saveThreshold(currentTarget)}
          />
        </SettingsRow>
      </SettingsGroup>
    </div>
  );
}
