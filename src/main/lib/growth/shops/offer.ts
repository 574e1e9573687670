import { MERCHANT_SHOPS_KEY, merchantOfferSchema } from '#shared/growth/shops/gateway-api.ts';
import { ecommerceModeId } from '#shared/growth/edition.ts';
import type { MerchantOffer } from '#shared/growth/shops/records.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { defineContentEntry } from '../home/content-entry.ts';

export const merchantOffer = defineContentEntry<MerchantOffer>({
  key: MERCHANT_SHOPS_KEY,
  schema: merchantOfferSchema,
  messages: {
    cleared: 'Merchant shops cleared',
    invalid: 'Invalid merchant shops value, dropping',
    updated: 'Merchant shops updated',
  },
  describe: ({ platforms }) => ({ platforms: platforms.length }),
});

/** Returns what merchants are offered, or null outside the e-commerce edition and without a merchant gateway. */
export function getMerchantOffer(): MerchantOffer | null {
  return AppProfile.appModeId === ecommerceModeId ? merchantOffer.get() : null;
}
