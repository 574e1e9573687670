import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import {
  SettingsChoice,
  SettingsGroup,
  SettingsRow,
} from '#renderer/platform/workbench/settings-row.tsx';
import type { BrowserConnectorStatus } from '#shared/app-connectors/browser-relay.ts';
import { ExtensionSteps } from './extension-steps.tsx';

type Status = BrowserConnectorStatus & { extensionFolder: string };

/** Renders the switch that lets the agent use the user's browser, and the steps that connect it. */
export default function BrowserSection() {
  const { extensionRelay } = useRpc();
  const [status, setStatus] = useState<Status>();
  const [error, setError] = useState<unknown>();
  useSubscription(extensionRelay.status, undefined, { onData: setStatus, onError: setError });
  const change = useMutation({
    ...extensionRelay.setEnabled.mutationOptions(),
    meta: { showsFailure: true },
    onError: () => toast.error(t('browserRelay.failed')),
  });

  if (error) return <ErrorState error={error} />;
  if (!status) return null;
  const { mode, enabled, extensionFolder, browserClients, startFailure } = status;
  const isAgent = mode === 'agent';
  const isStarting = change.isPending && change.variables.isEnabled;
  /** The system's browser acts with the user's accounts, so the user has to agree once. */
  const choose = async (isEnabled: boolean): Promise<void> => {
    const needsConsent = isAgent && isEnabled && status.authorized !== true;
    const isAgreed =
      !needsConsent ||
      (await confirm({
        title: t('browserRelay.agent.consent'),
        text: t('browserRelay.agent.consent.text'),
        action: t('browserRelay.agent.consent.allow'),
      }));
    if (isAgreed) change.mutate({ isEnabled });
  };
  const isWaiting = enabled && !isAgent && !isStarting && !startFailure;
  const hasActive = browserClients.some(({ active }) => active);
  const needsExtension = isWaiting && browserClients.length === 0;
  return (
    <div className="mt-8">
      <SettingsGroup>
        <SettingsRow
          title={t('browserRelay.title')}
          text={t(isAgent ? 'browserRelay.agent' : 'browserRelay.text')}
        >
          <span role="status">
            <ConnectionStatus status={status} isStarting={isStarting} />
          </span>
          {startFailure && !change.isPending && (
            <Button onClick={() => change.mutate({ isEnabled: true })}>{t('common.retry')}</Button>
          )}
          <Switch
            label={t('browserRelay.title')}
            isOn={isStarting || enabled}
            isDisabled={change.isPending}
            onChange={(isEnabled) => void choose(isEnabled)}
          />
        </SettingsRow>
        {needsExtension && <ExtensionSteps folder={extensionFolder} />}
        {enabled && browserClients.length > (hasActive ? 1 : 0) && (
          <BrowserChoice status={status} />
        )}
      </SettingsGroup>
    </div>
  );
}

function ConnectionStatus({ status, isStarting }: { status: Status; isStarting: boolean }) {
  const { enabled, mode, browserClients, startFailure } = status;
  if (isStarting) return <Status tone="busy">{t('browserRelay.starting')}</Status>;
  if (!enabled || mode === 'agent') return null;
  if (startFailure) return <Status tone="error">{t('browserRelay.notStarted')}</Status>;
  const active = browserClients.find((client) => client.active);
  if (!active) return <Status tone="busy">{t('browserRelay.waiting')}</Status>;
  return <Status tone="ok">{t('browserRelay.connected', { browser: active.displayName })}</Status>;
}

/** Lets the user choose between several connected browsers. */
function BrowserChoice({ status: { browserClients } }: { status: Status }) {
  const { extensionRelay } = useRpc();
  const choose = useMutation(extensionRelay.setActiveClient.mutationOptions());
  // The browser in use may have disconnected. Then the user can choose one that is there.
  const active = browserClients.find((client) => client.active);
  return (
    <SettingsChoice
      title={t('browserRelay.active')}
      value={active?.id ?? ''}
      options={browserClients.map(({ id, displayName }) => ({ value: id, label: displayName }))}
      onChange={(clientId) => choose.mutate({ clientId })}
    />
  );
}
