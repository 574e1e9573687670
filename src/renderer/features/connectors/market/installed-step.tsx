import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { ParametersDialog } from '#renderer/platform/connectors/parameters-dialog.tsx';
import { useConnectors } from '#renderer/platform/connectors/use-connectors.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { ConnectorFailureLine } from '../installed/connector-failure-line.tsx';
import { ConnectorStatusLine } from '../installed/connector-status.tsx';
import { useConnectorActions } from '../installed/use-connector-actions.ts';
import { useDiagnosis } from '../installed/use-diagnosis.ts';

/** Leads from the installation to a working connector: it shows the status and offers the sign-in. */
export function InstalledStep({ serverName }: { serverName: string }) {
  const { connectors = [] } = useConnectors();
  const connector = connectors.find(({ name }) => name === serverName);
  return connector ? <NextStep connector={connector} /> : null;
}

function NextStep({ connector }: { connector: ConnectorState }) {
  const { status, name: serverName, hasParameters } = connector;
  const [isSettingUp, setIsSettingUp] = useState(false);
  const actions = useConnectorActions(connector);
  const diagnosis = useDiagnosis();
  return (
    <Card>
      <div className="flex flex-wrap items-center justify-between gap-2 px-3.5 py-3">
        <ConnectorStatusLine connector={connector} />
        {status === 'needs-auth' && (
          <Button kind="primary" onClick={actions.signIn}>
            {t('connectors.signIn')}
          </Button>
        )}
        {status === 'needs-setup' && hasParameters && (
          <Button kind="primary" onClick={() => setIsSettingUp(true)}>
            {t('connectors.setUp')}
          </Button>
        )}
        {status === 'discovering' && (
          <Button onClick={actions.cancelSignIn}>{t('connectors.signIn.cancel')}</Button>
        )}
        {status === 'disabled' && (
          <Button
            kind="primary"
            onClick={() => actions.setEnabled.mutate({ serverName, enabled: true })}
          >
            {t('connectors.turnOn')}
          </Button>
        )}
      </div>
      {status === 'pending' && (
        <p className="px-3.5 pb-3 text-small text-muted">{t('connectors.market.connecting')}</p>
      )}
      {status === 'connected' && (
        <p className="px-3.5 pb-3 text-small text-muted">{t('connectors.market.ready')}</p>
      )}
      <ConnectorFailureLine
        connector={connector}
        onReconnect={actions.reconnect}
        onDiagnose={() => diagnosis.start(connector)}
      />
      {isSettingUp && (
        <ParametersDialog connector={connector} onClose={() => setIsSettingUp(false)} />
      )}
    </Card>
  );
}
