import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

const premiumSource = 'enterprisePremium';

/** Returns whether the profile reads the organisation's market from the premium edition. */
export function isEnterprisePremiumClientMarketApiActive(): boolean {
  return AppProfile.effective?.marketplace?.policy?.clientMarketApiSource === premiumSource;
}

/** Returns whether there is no other market to fall back to, because the organisation runs its own servers. */
export function isLegacyMarketFallbackBlocked(): boolean {
  return isEnterprisePremiumClientMarketApiActive() && getServiceEndpoints().isPremiumEdition();
}

/** Returns the address of the premium edition's market, or an empty text if the profile names none. */
export function resolvePremiumMarketBase(): string {
  return AppProfile.bizSource('marketplace', 'premiumApiBaseUrl')?.trim() ?? '';
}
