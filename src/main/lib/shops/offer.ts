import { MERCHANT_SHOPS_KEY, merchantOfferSchema } from '#shared/shops/gateway-api.ts';
import { ecommerceModeId } from '#shared/industry-editions/ecommerce.ts';
import type { MerchantOffer } from '#shared/shops/records.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { defineContentEntry } from '#main/lib/home/content-entry.ts';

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
