import type { FeatureFlag } from '../feature-flags.ts';

/** Whether users of the e-commerce edition can register their shops. */
export const shopsFlag: FeatureFlag = { name: 'merchantShopsEnabled', defaultValue: false };

/** The platform of shops that users enter themselves. Their `platformName` names the real one. */
export const otherPlatform = 'other';

/** The most shops that one identity can register. */
export const SHOP_LIMIT = 20;

export const MAX_EVIDENCE_BYTES = 10 * 1024 * 1024;

export interface ShopPlatform {
  id: string;
  name: string;
}

/** What the operator offers to merchants. */
export interface MerchantOffer {
  /** The platforms that confirm whose a shop is. */
  platforms: ShopPlatform[];
  /** What a merchant gets for a verified shop, in words. */
  reward?: string;
}

/** A picture that the user has picked as evidence and that the service has. */
export interface PickedEvidence {
  id: string;
  name: string;
  /** A small version as a data address, or null if there is none. */
  preview: string | null;
}

/** Raised once when the user gets the reward. */
export interface MerchantNotice {
  id: string;
  kind: 'received_now';
  shopId: string;
  /** Where in the application the user asked for it. */
  entry: string;
  utmSource: string;
}
