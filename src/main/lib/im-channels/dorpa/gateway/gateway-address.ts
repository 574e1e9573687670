import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** The deployment names its gateway in the profile. A variable can replace it for tests. */
export function findGatewayAddress(): string | undefined {
  const address =
    getServiceEndpoints().readVariable('NUVIKWORK_DORPA_GATEWAY') ||
    AppProfile.bizSource('imChannels', 'dorpaGatewayBaseUrl')?.trim();
  return address?.replace(/\/$/, '') || undefined;
}
