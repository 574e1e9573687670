import {
  getServiceEndpoints,
  type ServiceEndpoints,
} from '#main/lib/config/endpoints/service-endpoints.ts';
import { getImGatewayBaseUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { CodedError } from '#shared/errors.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createExtensionPoint } from '#shared/profile/extension-point.ts';
import type { ProfileState } from '#shared/profile/profile-state.ts';

/** Names a gateway on this machine for tests. */
export const gatewayVariable = 'NUVIKWORK_TEAMS_GATEWAY';

const explicitOnly = 'explicit-only';
const configPath = 'imChannels.policy.gatewaySource';

/** Finds the gateway of a deployment. */
interface GatewayStrategy {
  getBaseUrl(endpoints: ServiceEndpoints): string | undefined;
}

export const imGatewayEndpointExtension = createExtensionPoint<GatewayStrategy>(
  {
    key: 'channels.gatewayEndpoint',
    configPath,
    strategies: {
      /** The product's main gateway. */
      baseline: { getBaseUrl: getImGatewayBaseUrl },
      [explicitOnly]: {
        getBaseUrl: (endpoints) => endpoints.getDeploymentServices()?.imGatewayBaseUrl,
      },
    },
    defaultId: 'baseline',
    readConfigValue: readGatewayStrategyId,
  },
  AppProfile,
);

/** Returns undefined for the main gateway. Throws for a deployment that must name its strategy and does not. */
export function readGatewayStrategyId(
  profile: Pick<ProfileState, 'runtimeValueAt'>,
  services = getServiceEndpoints().getDeploymentServices(),
): string | undefined {
  const strategyId = services?.imGatewaySourceStrategyId;
  if (services?.apiBaseUrl && strategyId !== explicitOnly) {
    throw new Error('Native IM gateway strategy is not configured');
  }
  if (strategyId) return strategyId;
  const configured = profile.runtimeValueAt(configPath);
  return typeof configured === 'string' && configured !== explicitOnly ? configured : undefined;
}

/** Returns the address of the deployment's own gateway, if it has one. */
export function findDeploymentGateway(endpoints = getServiceEndpoints()): string | undefined {
  const address =
    endpoints.readVariable(gatewayVariable) ||
    imGatewayEndpointExtension.resolve().getBaseUrl(endpoints);
  return address?.replace(/(?<!\/)\/+$/, '');
}

/**
 * Returns the address that the user has entered in its normal form. Throws unless it uses https, because the
 * gateway receives a token and all messages.
 */
export function normalizeGatewayAddress(address: string): string {
  const url = URL.parse(address.trim());
  const isSafe = url?.protocol === 'https:' || (url && isLoopbackHost(url.hostname));
  if (!url || !isSafe || url.username || url.search || url.hash) {
    throw new CodedError('TEAMS_GATEWAY_ADDRESS_REFUSED');
  }
  return url.href.replace(/(?<!\/)\/+$/, '');
}

/** Returns the gateway to use: the one that the user has entered and accepted, or the deployment's. */
export function resolveGatewayAddress(gatewayUrl: unknown): string {
  const address =
    typeof gatewayUrl === 'string' && gatewayUrl
      ? normalizeGatewayAddress(gatewayUrl)
      : findDeploymentGateway();
  if (!address) throw new CodedError('TEAMS_GATEWAY_UNAVAILABLE');
  return address;
}
