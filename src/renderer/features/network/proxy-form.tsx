import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useState, type SubmitEvent } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsChoice, SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import { hidePassword } from '#shared/proxy-password.ts';
import { type ProxySetting, validateProxyUrl } from '#shared/proxy-setting.ts';
import { ProxyStatus } from './proxy-status.tsx';

type ProxyMode = NonNullable<ProxySetting['mode']>;

export function ProxyForm({ stored }: { stored: ProxySetting }) {
  const { settings, network } = usePageServices().openRpc;
  const queryClient = useQueryClient();
  const [mode, setMode] = useState<ProxyMode>(stored.mode ?? 'system');
  const [address, setAddress] = useState(stored.url ?? '');
  const [isChecked, setIsChecked] = useState(false);
  const save = useMutation({
    ...settings.setProxy.mutationOptions(),
    onSettled() {
      void queryClient.invalidateQueries(network.getProxyStatus.queryFilter());
      return queryClient.invalidateQueries(settings.getProxy.queryFilter());
    },
  });
  const { error } = validateProxyUrl(address);

  // A manual proxy is saved only once its address is valid.
  const chooseMode = (next: ProxyMode): void => {
    setMode(next);
    setIsChecked(false);
    if (next === 'manual') return;
    const onError = (): void => setMode(stored.mode ?? 'system');
    save.mutate({ mode: next, url: stored.url }, { onError });
  };
  const submit = (event: SubmitEvent): void => {
    event.preventDefault();
    setIsChecked(true);
    if (error) return;
    const url = address.trim();
    const onSuccess = (): void => {
      setAddress(hidePassword(url));
      toast.success(t('settings.proxy.saved'));
    };
    save.mutate({ mode: 'manual', url }, { onSuccess });
  };
  return (
    <SettingsGroup>
      <SettingsChoice
        title={t('settings.proxy')}
        text={t('settings.proxy.text')}
        value={mode}
        options={[
          { value: 'system', label: t('settings.proxy.system') },
          { value: 'direct', label: t('settings.proxy.direct') },
          { value: 'manual', label: t('settings.proxy.manual') },
        ]}
        onChange={chooseMode}
      />
      {mode === 'manual' && (
        <form className="flex items-start gap-2 px-4 py-3" noValidate onSubmit={submit}>
          <div className="flex-1">
            <TextField
              label={t('settings.proxy.address')}
              placeholder="http://proxy.example:8080"
              hint={t('settings.proxy.address.hint')}
              spellCheck={false}
              autoFocus={!stored.url}
              value={address}
              error={isChecked && error ? t(`settings.proxy.${error}`) : undefined}
              onChange={({ target }) => setAddress(target.value)}
            />
          </div>
          <Button type="submit" kind="primary" className="mt-6.5" isBusy={save.isPending}>
            {t('settings.proxy.save')}
          </Button>
        </form>
      )}
      <ProxyStatus />
    </SettingsGroup>
  );
}
