import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import type { AppleConnectorState, AppleConnectorsStatus } from '#shared/app-connectors/apple.ts';

/** Renders a switch for each of macOS's applications that agents can use. Other systems have none. */
export default function AppleSection() {
  const { appleConnectors } = useRpc();
  const [status, setStatus] = useState<AppleConnectorsStatus>();
  const [error, setError] = useState<unknown>();
  useSubscription(appleConnectors.status, undefined, { onData: setStatus, onError: setError });
  if (error) return <ErrorState error={error} />;
  if (!status?.isMacOS) return null;
  return (
    <div className="mt-8">
      <SettingsGroup title={t('appleConnectors.group')}>
        {status.connectors.map((connector) => (
          <AppleRow key={connector.id} connector={connector} />
        ))}
      </SettingsGroup>
    </div>
  );
}

function AppleRow({ connector: { id, enabled, failure } }: { connector: AppleConnectorState }) {
  const { appleConnectors, mcp } = useRpc();
  const icon = useQuery(mcp.getAppleConnectorIcon.queryOptions({ connectorId: id })).data;
  const change = useMutation({
    ...appleConnectors.setEnabled.mutationOptions(),
    // The row says why it failed.
    meta: { showsFailure: true },
  });
  const title = t(`appleConnectors.${id}`);
  const isWaiting = change.isPending && change.variables.isEnabled;
  return (
    <SettingsRow title={title} text={t(`appleConnectors.${id}.text`)}>
      {icon && <Picture src={icon} alt="" className="size-6" />}
      {isWaiting && (
        <span role="status" className="text-small text-muted">
          {t('appleConnectors.waiting')}
        </span>
      )}
      <Switch
        label={title}
        isOn={isWaiting || enabled}
        isDisabled={change.isPending}
        onChange={(isEnabled) => change.mutate({ id, isEnabled })}
      />
      {failure && !change.isPending && (
        <p role="alert" className="w-full text-small text-danger">
          {failure.isDenied ? t('appleConnectors.denied', { app: title }) : failure.message}
        </p>
      )}
    </SettingsRow>
  );
}
