import { t } from '#main/lib/desktop/language.ts';
import type { CapabilityContext } from '#main/lib/capabilities/capability.ts';
import type { ConnectorMarkets } from '#main/lib/mcp/markets/create-markets.ts';
import type { McpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { CustomServers } from './custom-servers.ts';
import { registerMarketCapabilities } from './market-capabilities.ts';
import { AgentMarketListing } from './market-listing.ts';
import { MarketServers } from './market-servers.ts';
import type { NativeSourceItem } from './native-items.ts';
import { ServerSignIn } from './server-sign-in.ts';

interface Deps {
  runtime: Pick<
    McpRuntime,
    | 'authTokens'
    | 'customConfig'
    | 'executionPolicy'
    | 'identityConnectorConfigOwner'
    | 'pool'
    | 'service'
  >;
  markets: Pick<ConnectorMarkets, 'catalog' | 'connectorMarketService' | 'installs' | 'lists'>;
  /** Lists the connectors of the application that the market shows. */
  listNativeItems: () => Promise<NativeSourceItem[]>;
  /** Lists those that the market leaves out. */
  listOtherItems: () => NativeSourceItem[];
  log: CategoryLogger;
}

/** Lets agents manage the connectors that the user has installed or configured. */
export function registerConnectorMarket(
  context: CapabilityContext,
  { runtime, markets, listNativeItems, listOtherItems, log }: Deps,
): void {
  const { service, pool, authTokens, customConfig, executionPolicy } = runtime;
  const { installs, lists, connectorMarketService, catalog } = markets;
  const store = runtime.identityConnectorConfigOwner;
  const accessPolicy = executionPolicy.getSnapshot;
  const signIn = new ServerSignIn({ signIn: service.signIn, pool, authTokens, accessPolicy, log });
  const common = { store, service, signIn, t, log };
  registerMarketCapabilities(context, {
    listing: new AgentMarketListing({ service, customConfig, lists, listNativeItems, log }),
    marketServers: new MarketServers({
      ...common,
      installs,
      findDefinition: (name) =>
        connectorMarketService.getLoadedServer(name, 'market') ??
        catalog.getMarketMcpServerByIdSync(name),
    }),
    customServers: new CustomServers({ ...common, accessPolicy }),
    service,
    t,
    listBuiltinItems: async () => [...(await listNativeItems()), ...listOtherItems()],
  });
}
