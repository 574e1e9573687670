import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getEnterpriseServices } from '#main/lib/extensions/enterprise/enterprise.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { SkillWarning } from '#shared/mcp/market.ts';
import { getConnectorMarkets } from '../markets/markets.ts';

/** Installs all servers of a connector of the organisation's market. */
export async function installEnterpriseConnector(
  scope: LocalIdentityScope,
  { item, parameters }: { item: { id: string }; parameters?: Record<string, string> },
): Promise<{ success: true; serverNames: string[]; skillWarnings: SkillWarning[] }> {
  const { lists, installs } = getConnectorMarkets();
  const assertCurrent = (): void => assertLocalIdentityScope(scope);
  const servers = await lists.getEnterpriseConnectorDetail(item.id);
  assertCurrent();
  if (servers.length === 0) throw new CodedError('ENTERPRISE_MARKET_CONNECTOR_CONFIG_MISSING');
  const skillWarnings: SkillWarning[] = [];
  for (const definition of servers) {
    const result = await installs.installMarketServer(definition.id, 'enterprise', assertCurrent, {
      expectedMarketId: definition.marketId,
      resolvedDefinition: definition,
      parameters,
    });
    skillWarnings.push(...result.skillWarnings);
  }
  await getEnterpriseServices().installs.reportConnectorInstall(item, assertCurrent);
  return { success: true, serverNames: servers.map((server) => server.id), skillWarnings };
}
