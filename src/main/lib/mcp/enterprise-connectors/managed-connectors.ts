import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { ManagedConnectors } from '#main/lib/extensions/enterprise/delivery/delivery-executor.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import { isEnterpriseMarketEntry } from '../connector-service/provenance.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { createInstalledEntry } from '../markets/service/install-entry.ts';
import type { MarketInstalls } from '../markets/service/market-installs.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'list' | 'mutate'>;
  installs: Pick<MarketInstalls, 'installMarketServer' | 'uninstallMarketServer'>;
  /** Returns the definitions of one connector of the organisation's market. */
  readServers: (marketId: string) => Promise<MarketServer[]>;
  organizationId: () => string | undefined;
}

/** Installs and removes the connectors that an organisation requires. */
export function createManagedConnectors({
  store,
  installs,
  readServers,
  organizationId,
}: Deps): ManagedConnectors {
  const listRecords = (scope: LocalIdentityScope, marketId: string): ConnectorRecord[] =>
    store
      .list(scope)
      .filter(({ config }) => isEnterpriseMarketEntry(config) && config._marketId === marketId);

  return {
    has: (scope, marketId) => listRecords(scope, marketId).length > 0,

    async install(scope, marketId) {
      const assertCurrent = (): void => assertLocalIdentityScope(scope);
      const servers = await readServers(marketId);
      assertCurrent();
      if (servers.length === 0) throw new Error('The organisation does not offer the connector');
      for (const definition of servers) {
        const { alreadyInstalled } = await installs.installMarketServer(
          definition.id,
          'enterprise',
          assertCurrent,
          { expectedMarketId: definition.marketId, resolvedDefinition: definition },
        );
        if (alreadyInstalled) await updateRecord(scope, definition);
      }
    },

    async remove(scope, marketId) {
      for (const { name } of listRecords(scope, marketId)) {
        await installs.uninstallMarketServer(name);
      }
    },
  };

  /** Takes over the new definition and keeps the user's switch and values. */
  async function updateRecord(scope: LocalIdentityScope, definition: MarketServer): Promise<void> {
    await store.mutate(scope, async ({ connectors }) => {
      const record = connectors.find(({ name }) => name === definition.id);
      if (!record) return;
      const { _parameters: parameters, enabled } = record.config;
      const entry = createInstalledEntry(definition, {
        parameters,
        organizationId: organizationId(),
      });
      record.config = { ...entry, enabled };
    });
  }
}
