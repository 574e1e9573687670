import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { isHttpsUrl } from '#shared/profile/urls.ts';
import type { PremiumLoginDeployment } from './login-services.ts';

export type PremiumSource =
  | 'premiumAccountBaseUrl'
  | 'premiumApiBaseUrl'
  | 'premiumTenantCheckBaseUrl';

/** Returns an address of the premium edition. One without https is ignored, because credentials go there. */
export function readPremiumSource(name: PremiumSource): string | undefined {
  const address = AppProfile.bizSource('auth', name)?.trim();
  if (!address || isHttpsUrl(address)) return address || undefined;
  getServiceEndpoints().logResolution(`Ignored the profile's ${name}`, { address }, 'warn');
  return undefined;
}

/** Returns where the profile signs in to the premium edition, or undefined if it cannot. */
export function resolvePremiumDeployment(): PremiumLoginDeployment | undefined {
  const account = readPremiumSource('premiumAccountBaseUrl');
  const api = readPremiumSource('premiumApiBaseUrl') ?? account;
  const own = AppProfile.policy.flag('auth.premiumUseDefaultClientId')
    ? undefined
    : AppProfile.auth.premiumOAuthClientId();
  const clientId = own ?? getServiceEndpoints().getBrowserLoginDeployment()?.clientId;
  if (!account || !api || !clientId) return undefined;
  return { accountOrigin: new URL(account).origin, apiOrigin: new URL(api).origin, clientId };
}
