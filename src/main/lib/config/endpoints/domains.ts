import { nonProductionOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import { PUBLIC_WEBSITE_DOMAIN } from '#shared/profile/product-links.ts';
import { PRODUCT } from '#shared/profile/product-identity.ts';
import { deriveDomains } from './custom-domain.ts';
import { getServiceEndpoints, type ServiceEndpoints } from './service-endpoints.ts';

// Call these for each request and keep no result: the device file, the profile and the session can change.

type DomainKind = keyof ReturnType<typeof deriveDomains>;

const labels = { openapi: 'OpenAPI', gateway: 'gateway', website: 'website' };

export function resolveOpenApiDomain(endpoints = getServiceEndpoints()): string {
  return resolveApiDomain('openapi', endpoints);
}

/** Returns the domain of the pages that open in a browser. It does not follow the session. */
export function resolveWebsiteDomain(endpoints = getServiceEndpoints()): string {
  const services = endpoints.getDeploymentServices();
  const direct = services?.webBaseUrl ?? services?.apiBaseUrl;
  if (direct) return new URL(direct).host;
  const configured = resolveConfiguredDomain('website', endpoints);
  if (configured) return configured;
  endpoints.logResolution('Resolved default website domain', {
    domain: PUBLIC_WEBSITE_DOMAIN,
    product: PRODUCT,
  });
  return PUBLIC_WEBSITE_DOMAIN;
}

/** Returns the domain of the developer's own stack, if `DOVRI_DEV_STACK` names one. */
export function getDevStackDomain(endpoints = getServiceEndpoints()): string | undefined {
  return endpoints.readVariable('DOVRI_DEV_STACK');
}

export function isDevStackDomain(domain: string, endpoints = getServiceEndpoints()): boolean {
  return domain.toLowerCase() === getDevStackDomain(endpoints)?.toLowerCase();
}

export function shouldUseCustomDomain(endpoints = getServiceEndpoints()): boolean {
  return endpoints.getCustomDomainConfig() !== undefined;
}

export function toApiBaseUrl(domain: string): string {
  return `https://${domain}`;
}

function resolveApiDomain(kind: DomainKind, endpoints: ServiceEndpoints): string {
  const session = endpoints.getSessionOriginOverride();
  if (session) {
    const domain = new URL(session).host;
    endpoints.logResolution(`Resolved session override ${labels[kind]} domain`, { domain });
    return domain;
  }
  const direct = endpoints.getDeploymentServices()?.apiBaseUrl;
  if (direct) return new URL(direct).host;
  return resolveConfiguredDomain(kind, endpoints) ?? defaultApiDomain(endpoints);
}

/** Returns the development stack's domain, else the one derived from the user's custom domain. */
function resolveConfiguredDomain(
  kind: DomainKind,
  endpoints: ServiceEndpoints,
): string | undefined {
  const stack = getDevStackDomain(endpoints);
  if (stack) {
    const message = `Resolved ${labels[kind]} domain from DOVRI_DEV_STACK`;
    endpoints.logResolution(message, { domain: stack }, 'warn');
    return stack;
  }
  const prefix = endpoints.getCustomDomainConfig()?.prefix;
  if (!prefix) return undefined;
  const domain = deriveDomains(prefix)[kind];
  endpoints.logResolution(`Resolved custom ${labels[kind]} domain`, { domain, prefix });
  return domain;
}

/** Test and staging never fall back to the production gateway, which must not see their tokens. */
function defaultApiDomain(endpoints: ServiceEndpoints): string {
  const environment = endpoints.getDeploymentEnvironment();
  const hasOwnGateway = environment === 'test' || environment === 'staging';
  const origin = hasOwnGateway ? nonProductionOrigins[environment].gateway : serviceOrigins.api;
  return new URL(origin).host;
}
