import {
  isDevStackDomain,
  resolveOpenApiDomain,
  resolveWebsiteDomain,
  toApiBaseUrl,
} from '#main/lib/config/endpoints/domains.ts';
import {
  getServiceEndpoints,
  type ServiceEndpoints,
} from '#main/lib/config/endpoints/service-endpoints.ts';

/** Returns the base URL of the open API, whether or not anybody is signed in. */
export function getOpenApiBaseUrl(endpoints = getServiceEndpoints()): string {
  const direct = endpoints.getDeploymentServices()?.apiBaseUrl;
  if (direct) return direct;
  const domain = resolveOpenApiDomain(endpoints);
  const env = environmentOf(domain, endpoints);
  if (env !== 'prod') endpoints.logResolution('Resolved OpenAPI base URL', { env, domain });
  return toApiBaseUrl(domain);
}

/** Returns the base URL of the account website. A customer profile may replace only the production one. */
export function getAuthBaseUrl(
  endpoints = getServiceEndpoints(),
  profile = endpoints.profile,
): string {
  const domain = resolveWebsiteDomain(endpoints);
  const env = environmentOf(domain, endpoints);
  const url =
    env === 'prod' && profile.isCustomerProfile && profile.bizSource('auth', 'authBaseUrl');
  if (url) {
    endpoints.logResolution('Resolved auth base URL from profile override', { url });
    return url;
  }
  endpoints.logResolution('Resolved auth base URL', { env, domain });
  return toApiBaseUrl(domain);
}

function environmentOf(domain: string, endpoints: ServiceEndpoints): 'dev-stack' | 'test' | 'prod' {
  if (isDevStackDomain(domain, endpoints)) return 'dev-stack';
  return endpoints.getDeploymentEnvironment() === 'test' ? 'test' : 'prod';
}
