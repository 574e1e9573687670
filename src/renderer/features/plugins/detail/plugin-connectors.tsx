import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';
import { ParametersDialog } from '#renderer/platform/connectors/parameters-dialog.tsx';
import { useConnectors } from '#renderer/platform/connectors/use-connectors.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Status, type StatusTone } from '#renderer/platform/design/status.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { DetailSection } from '#renderer/platform/market/detail-page.tsx';
import { showExtensionFailure } from '#renderer/platform/market/extension-failures.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { ConnectorState, ConnectorStatus } from '#shared/mcp/connector.ts';
import type { UnifiedPlugin } from '#shared/plugins/plugin-records.ts';
import { useRefreshPlugins } from '../use-plugins.ts';

const statuses: Record<ConnectorStatus, readonly [StatusTone, LabelKey]> = {
  disabled: ['off', 'plugins.connector.off'],
  pending: ['busy', 'plugins.connector.connecting'],
  connected: ['ok', 'plugins.connector.on'],
  unhealthy: ['warning', 'plugins.connector.failed'],
  failed: ['error', 'plugins.connector.failed'],
  'needs-auth': ['warning', 'plugins.connector.needsSignIn'],
  discovering: ['busy', 'plugins.connector.signingIn'],
  'needs-setup': ['warning', 'plugins.connector.needsKeys'],
};

/** Lists the connectors of an installed plugin, and asks for the keys and sign-ins that they need. */
export function PluginConnectors({ plugin }: { plugin: UnifiedPlugin }) {
  const states = useConnectors().connectors ?? [];
  const [asksKeysOf, setAsksKeysOf] = useState<ConnectorState>();
  const { folderName, connectors } = plugin;
  if (connectors.length === 0) return null;
  return (
    <DetailSection
      title={t('plugins.detail.connectors')}
      text={t('plugins.detail.connectors.text')}
    >
      <List label={t('plugins.detail.connectors')} isLabelHidden>
        {connectors.map((connector) => (
          <ConnectorRow
            key={connector.id}
            plugin={plugin}
            connector={connector}
            state={states.find(({ name }) => name === `plugin:${folderName}:${connector.id}`)}
            onEnterKeys={setAsksKeysOf}
          />
        ))}
      </List>
      {asksKeysOf && (
        <ParametersDialog connector={asksKeysOf} onClose={() => setAsksKeysOf(undefined)} />
      )}
    </DetailSection>
  );
}

/** Offers to switch on the connectors without which the plugin does not work. */
export function MissingConnectors({ plugin }: { plugin: UnifiedPlugin }) {
  const { plugins } = useRpc();
  const refresh = useRefreshPlugins();
  const { folderName, connectors, disabled: isOff } = plugin;
  const missing = connectors.filter(({ required, disabled }) => required && disabled);
  const switchOn = useMutation({
    meta: { showsFailure: true },
    mutationFn: async () => {
      for (const { id: connectorId } of missing) {
        await plugins.setConnectorEnabled.mutate({ folderName, connectorId, enabled: true });
      }
    },
    onError: (error) => showExtensionFailure(error, 'failure.unknown'),
    onSettled: refresh,
  });
  if (isOff || missing.length === 0) return null;
  const names = joinNames(missing.map(({ name }) => name));
  return (
    <div className="mb-8">
      <Notice
        tone="info"
        action={
          <Button size="small" isBusy={switchOn.isPending} onClick={() => switchOn.mutate()}>
            {t('plugins.connector.switchOn')}
          </Button>
        }
      >
        {t('plugins.connector.missing', { names })}
      </Notice>
    </div>
  );
}

interface ConnectorRowProps {
  plugin: UnifiedPlugin;
  connector: UnifiedPlugin['connectors'][number];
  /** Missing until the connector has been on once. */
  state: ConnectorState | undefined;
  onEnterKeys: (state: ConnectorState) => void;
}

function ConnectorRow({ plugin, connector, state, onEnterKeys }: ConnectorRowProps) {
  const { plugins, mcp } = useRpc();
  const { id: connectorId, name, required, disabled } = connector;
  const target = { folderName: plugin.folderName, connectorId };
  const refresh = useRefreshPlugins();
  const change = useMutation({
    meta: { showsFailure: true },
    mutationFn: (enabled: boolean) => plugins.setConnectorEnabled.mutate({ ...target, enabled }),
    onError: (error) => showExtensionFailure(error, 'failure.unknown'),
    onSettled: refresh,
  });
  const retry = useMutation({
    meta: { showsFailure: true },
    mutationFn: () => plugins.retryConnector.mutate(target),
    onError: (error) => showExtensionFailure(error, 'failure.unknown'),
  });
  const serverName = state?.name ?? '';
  const signIn = useMutation({
    meta: { showsFailure: true },
    mutationFn: () => mcp.startMcpAdaptorAuth.mutate({ serverName, trigger: 'connectors' }),
    onError: (error) => toast.error(connectorFailureText(error)),
  });
  const isOn = change.isPending ? change.variables : !disabled;
  const status: ConnectorStatus = isOn ? (state?.status ?? 'pending') : 'disabled';
  const [tone, label] = statuses[status];
  const isFailed = status === 'failed' || status === 'unhealthy';
  return (
    <ListRow
      title={name}
      text={
        <Status tone={tone}>
          {status === 'disabled' && required ? t('plugins.connector.required') : t(label)}
          {isFailed && state?.failure && ` · ${state.failure.message}`}
        </Status>
      }
    >
      {state && status === 'needs-setup' && (
        <Button size="small" onClick={() => onEnterKeys(state)}>
          {t('plugins.connector.enterKeys')}
        </Button>
      )}
      {status === 'needs-auth' && (
        <Button size="small" isBusy={signIn.isPending} onClick={() => signIn.mutate()}>
          {t('plugins.connector.signIn')}
        </Button>
      )}
      {status === 'discovering' && (
        <Button
          size="small"
          onClick={() => void mcp.cancelMcpAuth.mutate({ serverName }).catch(() => {})}
        >
          {t('plugins.connector.cancelSignIn')}
        </Button>
      )}
      {isFailed && (
        <Button size="small" isBusy={retry.isPending} onClick={() => retry.mutate()}>
          {t('plugins.connector.retry')}
        </Button>
      )}
      <Switch label={name} isOn={isOn} onChange={(next) => change.mutate(next)} />
    </ListRow>
  );
}
