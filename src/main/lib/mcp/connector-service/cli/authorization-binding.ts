import { isDeepStrictEqual } from 'node:util';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';

/** Returns whether both entries send the provider's token to the same place, under the same rules. */
export function hasSameAuthorizationBinding(
  one: StoredServerConfig,
  other: StoredServerConfig,
): boolean {
  const isGateway = one.authType === 'gateway-oauth' && other.authType === 'gateway-oauth';
  return isGateway && isDeepStrictEqual(toBinding(one), toBinding(other));
}

function toBinding(entry: StoredServerConfig): object {
  const { authorizationUrl, tokenUrl, clientId } = entry.gatewayAuth ?? {};
  return {
    url: entry.url,
    profile: entry.gatewayProfile,
    handler: entry.gatewayAdapterHandler,
    protocol: entry.gatewayProtocol ?? 'mcp',
    authorizationUrl,
    tokenUrl,
    clientId,
    needsProviderToken: entry.gatewayRequireProviderToken !== false,
    allowedMethods: entry.gatewayAllowedMethods ?? [],
    scope: JSON.stringify(entry.scope),
  };
}
