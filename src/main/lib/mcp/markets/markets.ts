import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { capturePublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';
import { createNativeSkillHubReader } from '#main/lib/extensions/skill-hub/skill-hub-reader.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getGatewayProviders } from '../gateway-providers/gateway-providers.ts';
import { getHostedConnectors } from '../gateway-providers/hosted/hosted-connectors.ts';
import { getMcpRuntime } from '../mcp-runtime.ts';
import { getCurrentMcpMarketDistribution } from './catalog/distribution.ts';
import { type ConnectorMarkets, createConnectorMarkets } from './create-markets.ts';

let instance: ConnectorMarkets | undefined;

export function getConnectorMarkets(): ConnectorMarkets {
  const accounts = getAuthManagerV2();
  return (instance ??= createConnectorMarkets({
    runtime: getMcpRuntime(),
    fetch: getNetworkRuntime().getFetch(),
    createReader: createNativeSkillHubReader,
    hubRequests: () => getHostedConnectors().hub,
    captureContext: capturePublicConnectorMarketContext,
    usesBizPublicConnectorCatalog: () =>
      accounts.getOpenApiSessionContext().authRealm === 'standard',
    marketSource: {
      resolve: () => ({ prefersApi: AppProfile.connectors.marketSourceStrategy() === 'apiFirst' }),
    },
    getSortOrder: (appModeId) => AppProfile.connectors.marketSortBy(appModeId),
    organizationId: () =>
      accounts.getConnectorPolicyIdentitySnapshot()?.organizationId ?? undefined,
    appModeId: () => AppProfile.appModeId,
    presets: () => AppProfile.connectors.presetServers(),
    distribution: getCurrentMcpMarketDistribution,
    readVariable: (name) => getServiceEndpoints().readVariable(name),
    dataPath: getDevizovevPath,
    dialogs: () => getShell().dialogs,
    dropProviderTokens: (name) => getGatewayProviders().tokens.forget(name),
    log: createCategoryLogger('McpMarkets'),
  }));
}
