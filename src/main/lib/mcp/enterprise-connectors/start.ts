import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { attachEnterpriseConnectorHost } from '#main/lib/extensions/enterprise/connector-host.ts';
import { getEnterpriseServices } from '#main/lib/extensions/enterprise/enterprise.ts';
import { isEnterprisePremiumClientMarketApiActive } from '#main/lib/extensions/enterprise/market/premium-edition.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import {
  type ApiConnector,
  apiConnectorToMarketMcpServers,
} from '../markets/definitions/api-connector.ts';
import { getConnectorMarkets } from '../markets/markets.ts';
import { getMcpRuntime } from '../mcp-runtime.ts';
import type { EnterpriseServers } from './enterprise-config.ts';
import { EnterpriseConnectorState } from './enterprise-connector-state.ts';
import { EnterpriseConnectorSync } from './enterprise-sync.ts';
import { createManagedConnectors } from './managed-connectors.ts';

const log = createCategoryLogger('EnterpriseConnectors');
const maxPages = 200;

/** Runs the connectors that an organisation offers, requires or configures for its members. */
export function startEnterpriseConnectors(): Dispose {
  const accounts = getAuthManagerV2();
  const { isIdentityMode, identityConnectorConfigOwner: store, pool } = getMcpRuntime();
  const markets = getConnectorMarkets();
  const { connectorMarketService } = markets;
  const organizationId = (): string | undefined => accounts.getUser()?.orgId ?? undefined;
  const sync = new EnterpriseConnectorSync({
    state: new EnterpriseConnectorState({ store, log }),
    syncSharedServers: isIdentityMode ? undefined : writeSharedServers,
    pool,
    requireScope: requireChatIdentityScope,
    now: Date.now,
    log,
  });

  const disposals = [
    attachEnterpriseConnectorHost({
      registry: {
        getRegistryGeneration: () => connectorMarketService.getRegistryGeneration(),
        replaceEnterpriseLoadedServers: (...request) =>
          connectorMarketService.replaceEnterpriseLoadedServers(...request),
        registerEnterpriseLoadedServers: (...request) =>
          connectorMarketService.registerEnterpriseLoadedServers(...request),
        toMarketServers: (connector) =>
          apiConnectorToMarketMcpServers(connector as unknown as ApiConnector, 'enterprise', {
            log,
          }),
      },
      managed: createManagedConnectors({
        store,
        installs: markets.installs,
        readServers: readEnterpriseConnector,
        organizationId,
      }),
      syncConnectors: async (config) => {
        await sync.syncEnterpriseMcpFromConfig(config);
        const scope = accounts.getLocalIdentityStatus().scope;
        if (isIdentityMode && scope && typeof config.enterprise?.mcp === 'string') {
          await sync.refreshIdentityEnterpriseMcp(scope, async () => config);
        }
      },
    }),
    markets.register('enterpriseMarket', {
      listConnectorMarketServers(query) {
        const { connectors } = getEnterpriseServices().marketplace;
        const options = { allowSupersededConnectorResult: true };
        return connectors.listConnectorMarketServers(query, undefined, options);
      },
      getConnectorMarketServers: readEnterpriseConnector,
    }),
    followIdentity({
      accounts,
      async activate(scope) {
        if (!organizationId()) return;
        // The connector area initialises its storage on the same event, maybe later.
        store.initialize(scope);
        const { configuration } = getEnterpriseServices();
        let config: ReturnType<typeof configuration.fetchMarketplaceConfig> | undefined;
        const load = () => (config = configuration.fetchMarketplaceConfig());
        await sync.refreshIdentityEnterpriseMcp(scope, load);
        await sync.recheckDynamicTokenHealth();
        // The connectors stay as they were if the list could not be read. It is read again later.
        await config;
      },
      log,
    }),
  ];
  return () => disposeAll(disposals);
}

/** Replaces the organisation's connectors in the file that all accounts share. The user's own stay. */
async function writeSharedServers(servers: EnterpriseServers): Promise<void> {
  const { customConfig } = getMcpRuntime();
  const document = await customConfig.readCustomMcpConfig({ strict: true });
  const own = Object.entries(document.mcpServers ?? {}).filter(
    ([, { _source, _enterpriseSource }]) => _source !== 'enterprise' || _enterpriseSource,
  );
  document.mcpServers = { ...servers, ...Object.fromEntries(own) };
  await customConfig.writeCustomMcpConfig(document);
}

/** Returns the definitions of one connector of the organisation's market. */
async function readEnterpriseConnector(id: string): Promise<MarketServer[]> {
  const { installs, marketplace } = getEnterpriseServices();
  if (isEnterprisePremiumClientMarketApiActive()) {
    return (await installs.getEnterpriseConnectorMarketServers({ item: { id } })).servers;
  }
  for (let page = 1; page <= maxPages; page += 1) {
    const answer = await marketplace.connectors.readConnectorMarketServers({ page });
    const servers = answer.servers.filter(({ marketId }) => marketId === id);
    if (servers.length > 0 || !answer.hasMore) return servers;
  }
  return [];
}
