import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Trash2 } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { type FailureTexts, failureText } from '#renderer/platform/design/failure-text.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

const failureTexts: FailureTexts = {
  HOST_PROGRAM_UNTRUSTED: 'securityCenter.hostPrograms.untrusted',
};

/** Lists the programs that may run outside the sandbox, on the systems that have them. */
export function HostProgramsGroup() {
  const { sandbox } = useRpc();
  const queryClient = useQueryClient();
  const onSettled = () => queryClient.invalidateQueries(sandbox.listHostPrograms.queryFilter());
  const settings = useQuery(sandbox.listHostPrograms.queryOptions()).data;
  const setRouting = useMutation({ ...sandbox.setHostProgramRouting.mutationOptions(), onSettled });
  const setEnabled = useMutation({ ...sandbox.setHostProgramEnabled.mutationOptions(), onSettled });
  const add = useMutation({
    ...sandbox.addHostProgram.mutationOptions(),
    meta: { showsFailure: true },
    onError: (error) => toast.error(failureText(error, failureTexts)),
    onSettled,
  });
  const reset = useMutation({ ...sandbox.resetHostPrograms.mutationOptions(), onSettled });
  const remove = useMutation({ ...sandbox.removeHostProgram.mutationOptions(), onSettled });
  if (!settings) return null;
  const title = t('securityCenter.hostPrograms.title');
  if (settings.isUnreadable) {
    return (
      <SettingsGroup>
        <SettingsRow title={title} text={t('securityCenter.hostPrograms.unreadable')}>
          <Button onClick={() => reset.mutate()}>{t('securityCenter.hostPrograms.reset')}</Button>
        </SettingsRow>
      </SettingsGroup>
    );
  }
  return (
    <SettingsGroup>
      <SettingsRow title={title} text={t('securityCenter.hostPrograms.description')}>
        <Button onClick={() => add.mutate()}>{t('securityCenter.hostPrograms.add')}</Button>
        <Switch
          label={title}
          isOn={settings.enabled}
          onChange={(enabled) => setRouting.mutate({ enabled })}
        />
      </SettingsRow>
      {settings.programs.map(({ id, name, enabled: isOn, isBuiltin, isRefused }) => (
        <SettingsRow
          key={id}
          title={name}
          text={isRefused ? t('securityCenter.hostPrograms.untrusted') : undefined}
        >
          {!isBuiltin && (
            <IconButton
              icon={Trash2}
              label={t('securityCenter.hostPrograms.remove', { name })}
              onClick={() => remove.mutate({ id })}
            />
          )}
          <Switch
            label={name}
            isOn={isOn && !isRefused}
            isDisabled={!settings.enabled || isRefused}
            onChange={(enabled) => setEnabled.mutate({ id, enabled })}
          />
        </SettingsRow>
      ))}
    </SettingsGroup>
  );
}
