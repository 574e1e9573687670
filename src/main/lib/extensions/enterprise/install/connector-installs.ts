import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import type { PremiumMarket } from '../market/premium-market.ts';
import {
  bizClientConnectorToApiConnectorResponse,
  resolveConnectorInstallServers,
} from './connector-definitions.ts';
import type { NamedItem } from './package-records.ts';

export interface ConnectorInstallDeps {
  premium: () => PremiumMarket | undefined;
  /** Returns a function that throws once the identity has changed. */
  captureGuard: () => () => void;
  toMarketServers: (connector: Record<string, unknown>) => MarketServer[];
  log: CategoryLogger;
}

/** Reads the connectors of the premium edition's market, and reports their installation. */
export class EnterpriseConnectorInstalls {
  readonly #deps: ConnectorInstallDeps;

  constructor(deps: ConnectorInstallDeps) {
    this.#deps = deps;
  }

  /** Returns one definition for each server of a connector. */
  async getEnterpriseConnectorMarketServers({
    item,
  }: {
    item: NamedItem;
  }): Promise<{ servers: MarketServer[] }> {
    const { premium, captureGuard, toMarketServers, log } = this.#deps;
    const assertCurrent = captureGuard();
    const detail = await premium()?.readDetail('connectors', item.id, assertCurrent);
    assertCurrent();
    const connectorId = item.id;
    if (!isRecord(detail?.config)) {
      const message = 'Enterprise connector definitions unavailable: detail config missing';
      log.warn(message, { connectorId });
      return { servers: [] };
    }
    const connector = bizClientConnectorToApiConnectorResponse(detail, item);
    if (!connector) return { servers: [] };
    const listed = toMarketServers(connector);
    // Some connectors have the form of an `mcp.json` file instead of a list.
    const servers = listed.length > 0 ? listed : toDefinitions(connector, detail.config);
    const count = servers.length;
    log.debug('Loaded enterprise connector market definitions', { connectorId, count });
    return { servers };
  }

  /** Tells the premium edition's market of an installed connector. A lost report is only logged. */
  async reportConnectorInstall(item: NamedItem, assertCurrent?: () => void): Promise<void> {
    const { premium, log } = this.#deps;
    const { id: connectorId, collectionId, version } = item;
    const market = premium();
    if (!market) {
      const message = 'Skip enterprise connector install report outside premium form';
      log.debug(message, { connectorId });
      return;
    }
    const report = {
      channel: 'enterprise',
      extensionType: 'connector',
      extensionId: connectorId,
      ...(version && { version }),
    } as const;
    try {
      await market.reportInstall(report, assertCurrent);
    } catch (error) {
      assertCurrent?.();
      const fields = { connectorId, collectionId, error: errorMessage(error) };
      log.warn('Failed to report enterprise connector install', fields);
    }
  }
}

function toDefinitions(
  { connector_id, connector_name }: Readonly<Record<string, unknown>>,
  config: Readonly<Record<string, unknown>>,
): MarketServer[] {
  if (Array.isArray(config.servers)) return [];
  const name = String(connector_name || connector_id);
  const marketId = String(connector_id || connector_name);
  const servers = resolveConnectorInstallServers({ name }, config);
  return Object.entries(servers).map(([id, defaultConfig]) => ({
    id,
    name,
    defaultConfig,
    defaultEnabled: false,
    marketId,
    marketItemId: id,
    marketSource: 'enterprise',
  }));
}
