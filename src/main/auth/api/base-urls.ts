import {
  resolveOpenApiDomain,
  resolveWebsiteDomain,
  toApiBaseUrl,
} from '#main/lib/config/endpoints/domains.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** Returns the base URL of the open API, whether or not anybody is signed in. */
export function getOpenApiBaseUrl(endpoints = getServiceEndpoints()): string {
  const direct = endpoints.getDeploymentServices()?.apiBaseUrl;
  return direct ?? toApiBaseUrl(resolveOpenApiDomain(endpoints));
}

/** Returns the base URL of the account website. */
export function getAuthBaseUrl(endpoints = getServiceEndpoints(), profile = AppProfile): string {
  const own = profile.isCustomerProfile ? profile.bizSource('auth', 'authBaseUrl') : undefined;
  return own ?? toApiBaseUrl(resolveWebsiteDomain(endpoints));
}
