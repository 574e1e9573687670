import type { Dispose } from '#shared/async/disposable.ts';
import type { ManagedConnectors } from './delivery/delivery-executor.ts';
import type { ConnectorRegistry } from './market/enterprise-connectors.ts';

/** What the connector area does for an organisation's market. It attaches itself at start-up. */
export interface EnterpriseConnectorHost {
  registry: ConnectorRegistry;
  managed: ManagedConnectors;
  /** Applies the connectors of a marketplace configuration. */
  syncConnectors(config: { enterprise?: Readonly<Record<string, unknown>> }): Promise<void>;
}

let host: EnterpriseConnectorHost | undefined;

export function getEnterpriseConnectorHost(): EnterpriseConnectorHost | undefined {
  return host;
}

export function attachEnterpriseConnectorHost(next: EnterpriseConnectorHost): Dispose {
  host = next;
  return () => {
    if (host === next) host = undefined;
  };
}
