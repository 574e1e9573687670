import { getServiceEndpoints, toApiBaseUrl } from '#main/lib/config/endpoints/service-endpoints.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** Where the product's open API is, also while nobody is signed in. */
export function getOpenApiBaseUrl(endpoints = getServiceEndpoints()): string {
  const direct = endpoints.getDeploymentServices()?.apiBaseUrl;
  return direct ?? toApiBaseUrl(endpoints.resolveOpenApiDomain());
}

/** The website on which people look after their account. */
export function getAuthBaseUrl(endpoints = getServiceEndpoints(), profile = AppProfile): string {
  const own = profile.isCustomerProfile ? profile.bizSource('auth', 'authBaseUrl') : undefined;
  return own ?? toApiBaseUrl(endpoints.resolveWebsiteDomain());
}
