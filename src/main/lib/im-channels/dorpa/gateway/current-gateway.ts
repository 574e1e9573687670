import { requestWithAccessTokenRefresh } from '#main/auth/api/access-token-refresh.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getReadableOsName } from '../os-name.ts';
import { DorpaGateway } from './dorpa-gateway.ts';

let gateway: DorpaGateway | undefined;

/** Returns the gateway of this process. */
export function getDorpaGateway(): DorpaGateway {
  return (gateway ??= new DorpaGateway({
    findBaseUrl: findGatewayAddress,
    getAccountToken: () => getAuthManagerV2().ensureFreshAccessToken(),
    requestWithAccessTokenRefresh,
    getMachineId,
    getOsName: getReadableOsName,
    fetch: (...request) => getNetworkRuntime().getFetch()(...request),
    log: createCategoryLogger('Channel:dorpa'),
  }));
}

/** The deployment names its gateway in the profile. A variable can replace it for tests. */
function findGatewayAddress(): string | undefined {
  const address =
    getServiceEndpoints().readVariable('NUVIKWORK_DORPA_GATEWAY') ||
    AppProfile.bizSource('imChannels', 'dorpaGatewayBaseUrl')?.trim();
  return address?.replace(/\/$/, '') || undefined;
}
