import type { FeatureFlag } from '../feature-flags.ts';

/** The app mode that has reference kits, brand memory, dashboards and shops. */
export const ecommerceModeId = 'ecommerce';

/** Whether the user works in that mode. Everything that only it has is hidden behind this flag. */
export const ecommerceFlag: FeatureFlag = { name: 'ecommerceEnabled', defaultValue: false };
