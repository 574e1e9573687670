import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import { getDovriAuthToken } from './account-token.ts';
import { resolveGatewayAddress } from './gateway-address.ts';
import { TeamsGatewayApi } from './gateway-api.ts';

/** Returns the gateway that the settings name. Throws if there is none. */
export function createGatewayApi({ gatewayUrl }: Readonly<ChannelConfig>): TeamsGatewayApi {
  return new TeamsGatewayApi({
    baseUrl: resolveGatewayAddress(gatewayUrl),
    instanceId: getMachineId(),
    getAccountToken: getDovriAuthToken,
    fetch: (...request) => fetch(...request),
    log: createCategoryLogger('IM'),
  });
}
