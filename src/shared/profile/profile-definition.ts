import modes from '../../../resources/profiles/profile.runtime.config.json' with { type: 'json' };
import { createDefaultProfile } from './default-profile.ts';
import type { RuntimeModeEntry } from './mode-entry.ts';
import { PRODUCT_USER_DATA_DIR_BASE } from './product.ts';
import { PRODUCT } from './product-identity.ts';
import type { ProfileDefinition } from './profile-types.ts';

const defaults = createDefaultProfile(PRODUCT);

/** The profile that this build ships with. */
export const profileDefinition: ProfileDefinition = {
  ...defaults,
  id: PRODUCT,
  distribution: 'official',
  static: {
    ...defaults.static,
    identity: {
      ...defaults.static.identity,
      productNameBase: PRODUCT_USER_DATA_DIR_BASE,
      userDataDirBase: PRODUCT_USER_DATA_DIR_BASE,
    },
    identityResourceDirectories: ['brand-dna', 'dashboards', 'reference-kits'],
    selectiveAssignableSessionNamespaces: ['ecommerce'],
    privilegedSchemes: [
      { scheme: 'duderoziz-ovivuvuzi', privileges: { standard: true, secure: true } },
    ],
  },
  // The entries are validated when the profile is bootstrapped.
  runtime: modes as readonly RuntimeModeEntry[],
};
