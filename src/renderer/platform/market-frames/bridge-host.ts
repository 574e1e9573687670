import type { QueryClient } from '@tanstack/react-query';
import type { BridgeHost } from '#shared/market-bridge/bridge-host.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';

/** What the methods of market pages need of the workbench. */
export interface PageBridgeHost extends BridgeHost {
  rpc: Pick<RpcApi, 'auth' | 'marketplace' | 'mcp' | 'plugins' | 'skills'>;
  queryClient: QueryClient;
  /** Called after a page has changed connectors. */
  onConnectorsChanged?: () => void;
}
