import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getInProcessConnectors } from '#main/lib/mcp/lifecycle/start.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { CallToolResult } from '@modelcontextprotocol/client';
import { WecomPoolEntry, wecomMcpName } from './pool-entry.ts';
import type { ProviderGuard } from './wecom-mcp-server.ts';
import { WecomMcpProviders } from './wecom-mcp-provider.ts';

/** What the bot's channel uses of the provider. */
export interface WecomMcp {
  /** Returns the operation that stops the provider. */
  start: (botId: string, secret: string, scopeRunner: ProviderGuard) => () => Promise<void>;
  /** Resolves once the tools can be called. Tries again if the start could not reach WeCom. */
  refresh: () => Promise<void>;
  /** Call it within the identity's scope. */
  callTool: (
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
  ) => Promise<CallToolResult>;
}

let services: ReturnType<typeof createServices> | undefined;

export function getWecomMcp(): WecomMcp {
  const { providers, poolEntry } = getServices();
  return {
    start: (...provider) => providers.startIdentityWecomMcpProvider(...provider),
    refresh: () => providers.refreshWecomMcpProvider(),
    callTool: (name, input, signal) =>
      poolEntry.callTool(requireChatIdentityScope(), name, input, signal),
  };
}

export async function refreshWecomMcpProvider(): Promise<void> {
  await services?.providers.refreshWecomMcpProvider();
}

export async function teardownWecomMcpProvider(): Promise<void> {
  await services?.providers.teardownWecomMcpProvider();
}

function getServices() {
  if (!services) {
    services = createServices();
    getInProcessConnectors().register(wecomMcpName, { stop: teardownWecomMcpProvider });
  }
  return services;
}

function createServices() {
  const { pool, identityConnectorConfigOwner: store } = getMcpRuntime();
  const poolEntry = new WecomPoolEntry({ store, pool });
  const fetch = getNetworkRuntime().getFetch();
  const log = createCategoryLogger('WecomMcp');
  const configEndpoint = getServiceEndpoints().readVariable('NUVIKWORK_WECOM_MCP_CONFIG_URL');
  const providers = new WecomMcpProviders({ poolEntry, fetch, configEndpoint, log });
  return { poolEntry, providers };
}
