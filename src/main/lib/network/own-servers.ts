import type { SecureContext } from 'node:tls';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { parseUrl } from '#shared/profile/urls.ts';
import { getContextTrustingAlso, getTrustedContext } from './tls-trust.ts';

/** Returns whether the host is one of the product's own. */
export function isManagedAddress(url: URL): boolean {
  const hosts = AppProfile.effective?.network?.policy?.httpdnsHostnames;
  if (hosts) return hosts.includes(url.hostname);
  return Object.values<string>(serviceOrigins).includes(url.origin);
}

/** An organisation's own authority counts only for the servers that its models are reached through. */
export function getTrustedContextOf(hostname: string): SecureContext {
  const { caCertPem } = AppProfile.agent.modelGateway() ?? {};
  const isTrustedAlso =
    caCertPem && listGatewayAddresses().some((url) => url?.hostname === hostname);
  return isTrustedAlso ? getContextTrustingAlso(caCertPem) : getTrustedContext();
}

function listGatewayAddresses(): (URL | undefined)[] {
  const organisation = parseUrl(AppProfile.bizSource('auth', 'premiumApiBaseUrl') ?? '');
  try {
    return [organisation, new URL(getServiceEndpoints().getModelCatalogEndpoint().origin)];
  } catch {
    // The requests to the gateway report its invalid address.
    return [organisation];
  }
}
