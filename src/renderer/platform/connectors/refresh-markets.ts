import type { QueryClient } from '@tanstack/react-query';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';

/** Reloads the markets, which say which connectors are installed. */
export async function refreshConnectorMarkets(
  queryClient: QueryClient,
  mcp: RpcApi['mcp'],
): Promise<void> {
  const queries = [
    mcp.listPublicConnectorCatalog,
    mcp.getPublicConnectorDetail,
    mcp.listEnterpriseConnectorMarket,
    mcp.listComposioConnectors,
  ];
  await Promise.all(queries.map((query) => queryClient.invalidateQueries(query.queryFilter())));
}
