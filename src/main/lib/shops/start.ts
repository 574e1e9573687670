import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { shopsFlag } from '#shared/shops/records.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getMerchantOffer, merchantOffer } from './offer.ts';

/** Tells pages whether merchants are offered anything, until disposed. */
export function startShopsFlag(): Dispose {
  merchantOffer.register();
  return exposeFeatureFlag(shopsFlag, {
    get: () => getMerchantOffer() !== null,
    onChange(listener) {
      const disposals = [merchantOffer.onChange(listener), AppProfile.onRuntimeChange(listener)];
      return () => disposeAll(disposals);
    },
  });
}
