import { requestWithAccessTokenRefresh } from '#main/auth/api/access-token-refresh.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { getReadableOsName } from '../os-name.ts';
import { DorpaGateway } from './dorpa-gateway.ts';
import { findGatewayAddress } from './gateway-address.ts';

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
