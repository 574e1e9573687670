import { lazyCallToolName } from '#shared/mcp/permission-invocation.ts';
import type { RemoteServerConfig } from '#shared/mcp/server-config.ts';

interface GatewayBindingRequest {
  profileId: string;
  url: string;
  adapterHandler?: string;
  auth?: RemoteServerConfig['gatewayAuth'];
  requireProviderToken?: boolean;
}

interface Deps {
  /** False in builds whose connectors are shared by all identities. */
  hasIdentityConnectors: boolean;
  getConnector: (name: string) => RemoteServerConfig | undefined;
  getSharedGatewayConfig: (name: string) => { requestContext?: unknown } | undefined;
  resolveGatewayBinding: (
    request: GatewayBindingRequest,
  ) => { profile: { requestContext?: unknown } } | undefined;
  listConnectedServers: () => readonly {
    name: string;
    displayName?: string;
    tools: readonly { name: string }[];
  }[];
  toGatewayToolName: (server: string, tool: string) => string;
  parseGatewayToolName: (toolName: string) => { server: string } | undefined;
}

/** Returns true if the server's gateway profile wants to know which request a call belongs to. */
export function needsRequestContext(serverName: string, deps: Deps): boolean {
  if (!deps.hasIdentityConnectors) {
    return Boolean(deps.getSharedGatewayConfig(serverName)?.requestContext);
  }
  const connector = deps.getConnector(serverName);
  if (connector?.authType !== 'gateway-oauth') return false;
  const binding = deps.resolveGatewayBinding({
    profileId: connector.gatewayProfile ?? '',
    url: connector.url ?? '',
    adapterHandler: connector.gatewayAdapterHandler,
    auth: connector.gatewayAuth,
    requireProviderToken: connector.gatewayRequireProviderToken,
  });
  return Boolean(binding?.profile.requestContext);
}

/** Returns true if the call goes to a connected server that needs the request context. */
export function requiresGatewayToolContext(
  toolName: string,
  { toolName: target }: Record<string, unknown>,
  deps: Deps,
): boolean {
  const lazyServer = typeof target === 'string' && deps.parseGatewayToolName(target)?.server;
  return deps.listConnectedServers().some(({ name, displayName = name, tools }) => {
    const isCalled =
      toolName === lazyCallToolName
        ? lazyServer === name || lazyServer === displayName
        : tools.some((tool) => deps.toGatewayToolName(displayName, tool.name) === toolName);
    return isCalled && needsRequestContext(name, deps);
  });
}
