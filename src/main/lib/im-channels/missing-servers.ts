import { findGatewayAddress } from './dorpa/gateway/gateway-address.ts';
import { findRegistrationServer } from './tamblo/registration/registration-server.ts';

/** The platforms whose servers a deployment names. The others are reached at public addresses. */
const finders: Partial<Record<string, () => string | undefined>> = {
  tamblo: findRegistrationServer,
  'corp-tamblo': findRegistrationServer,
  dorpa: findGatewayAddress,
};

/** Returns whether the channel cannot be used, because the product does not know the platform's servers. */
export function lacksServers(channelId: string): boolean {
  const find = finders[channelId];
  return find !== undefined && find() === undefined;
}
