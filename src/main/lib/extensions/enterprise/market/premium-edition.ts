import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { PREMIUM_IAM_BASE_URL } from '#shared/profile/premium-iam-base-url.ts';

const premiumSource = 'enterprisePremium';

/** Returns whether the profile reads the organisation's market from the premium edition. */
export function isEnterprisePremiumClientMarketApiActive(): boolean {
  return AppProfile.effective?.marketplace?.policy?.clientMarketApiSource === premiumSource;
}

/** Returns whether there is no other market to fall back to, because the organisation runs its own servers. */
export function isLegacyMarketFallbackBlocked(): boolean {
  return isEnterprisePremiumClientMarketApiActive() && getServiceEndpoints().isPremiumEdition();
}

/** Returns the address of the premium edition's market, which by default is on the server that signs its members in. */
export function resolvePremiumMarketBase(): string {
  const own = AppProfile.bizSource('marketplace', 'premiumMarketApiBaseUrl')?.trim();
  return own || AppProfile.bizSource('auth', 'premiumApiBaseUrl')?.trim() || PREMIUM_IAM_BASE_URL;
}
