import { useMutation, useQuery } from '@tanstack/react-query';
import { useState, type SubmitEvent } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsChoice, SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import type { DeploymentEnvironment } from '#shared/profile/deployments.ts';

/** Lets a test installation move to another deployment. Other installations see nothing. */
export function DeploymentSettings() {
  const { deployment } = useRpc();
  const { data } = useQuery(deployment.get.queryOptions());
  const restart = useMutation(deployment.switch.mutationOptions());
  const [choice, setChoice] = useState<DeploymentEnvironment>();
  const [origin, setOrigin] = useState('');
  if (!data?.canSwitch) return null;

  const submit = (event: SubmitEvent): void => {
    event.preventDefault();
    if (choice) restart.mutate({ environment: choice, developmentOrigin: origin });
  };
  return (
    <SettingsGroup>
      <SettingsChoice
        title={t('network.deployment')}
        text={t('network.deployment.text')}
        value={choice ?? data.current}
        options={data.environments.map((value) => ({ value, label: value }))}
        onChange={setChoice}
      />
      {choice && (
        <form className="flex items-end justify-end gap-2 px-4 py-3" onSubmit={submit}>
          {choice === 'dev' && (
            <div className="flex-1">
              <TextField
                label={t('settings.proxy.address')}
                type="url"
                pattern="https://[^\/?#@]+/?"
                placeholder="https://dev.example"
                required
                value={origin}
                onChange={({ target }) => setOrigin(target.value)}
              />
            </div>
          )}
          <Button type="submit" kind="primary" isBusy={restart.isPending || restart.isSuccess}>
            {t('network.deployment.restart')}
          </Button>
        </form>
      )}
    </SettingsGroup>
  );
}
