import { errorMessage } from '#shared/errors.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { GatewayConfig } from '../gateway-providers/definitions/gateway-config.ts';
import { validateDiscoveredGatewayMetadata } from '../gateway-providers/definitions/gateway-urls.ts';

interface GatewayOAuthEndpoints {
  authorizationEndpoint: string;
  tokenEndpoint: string;
}

/** Returns where a gateway connector's user signs in: the configured endpoints, or else the discovered ones. */
export async function resolveGatewayOAuthMetadata(
  serverName: string,
  config: Pick<GatewayConfig, 'authorizationEndpoint' | 'tokenEndpoint' | 'gatewayUrl'>,
  { fetch, log }: { fetch: NetworkFetch; log: CategoryLogger },
): Promise<GatewayOAuthEndpoints | undefined> {
  const { authorizationEndpoint, tokenEndpoint, gatewayUrl } = config;
  if (authorizationEndpoint && tokenEndpoint) return { authorizationEndpoint, tokenEndpoint };
  const message = 'Gateway-oauth endpoints not configured, falling back to OAuth discovery';
  log.info(message, { serverName, gatewayUrl });
  try {
    const { discoverOAuthMetadata } = await import('./discovery.ts');
    const metadata = await discoverOAuthMetadata(gatewayUrl, undefined, { fetch, log });
    const result = validateDiscoveredGatewayMetadata(metadata);
    if (!result.ok) {
      log.warn('Gateway-oauth discovery rejected', { serverName, reason: result.error });
      return undefined;
    }
    const endpoints = {
      authorizationEndpoint: result.authorizationEndpoint,
      tokenEndpoint: result.tokenEndpoint,
    };
    log.info('Gateway-oauth discovery succeeded', { serverName, ...endpoints });
    return endpoints;
  } catch (error) {
    log.warn('Gateway-oauth discovery threw', { serverName, error: errorMessage(error) });
    return undefined;
  }
}
