import { InstallButton } from '#renderer/platform/market/install-button.tsx';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import { ConnectorStatusIndicator, connectorStatusLabel } from '../installed/connector-status.tsx';

const unusable: readonly ConnectorState['status'][] = [
  'failed',
  'needs-auth',
  'needs-setup',
  'unhealthy',
];

interface InstalledMarkProps {
  server: Pick<MarketServer, 'id' | 'name'>;
  connectors?: readonly ConnectorState[];
}

/** Marks a connector of a market as installed, or says what keeps it from working. */
export function InstalledMark({ server: { id, name }, connectors = [] }: InstalledMarkProps) {
  const status = connectors.find((connector) => connector.name === id)?.status;
  if (!status || !unusable.includes(status)) {
    return <InstallButton name={name} state="installed" onInstall={() => undefined} />;
  }
  return (
    <span className="flex items-center gap-1 text-small text-muted">
      <ConnectorStatusIndicator status={status} />
      {connectorStatusLabel(status)}
    </span>
  );
}
