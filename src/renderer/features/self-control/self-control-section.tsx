import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

/** Lets the user decide whether agents may operate the application itself. */
export default function SelfControlSection() {
  const { selfControl } = useRpc();
  const queryClient = useQueryClient();
  const query = selfControl.isEnabled.queryOptions();
  const { data: isOn = true } = useQuery(query);
  const change = useMutation({
    ...selfControl.setEnabled.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(query),
  });
  const title = t('selfControl.setting.title');
  return (
    <div className="mt-8">
      <SettingsGroup>
        <SettingsRow title={title} text={t('selfControl.setting.text')}>
          <Switch
            label={title}
            isOn={change.isPending ? change.variables.isEnabled : isOn}
            isDisabled={change.isPending}
            onChange={(isEnabled) => change.mutate({ isEnabled })}
          />
        </SettingsRow>
      </SettingsGroup>
    </div>
  );
}
