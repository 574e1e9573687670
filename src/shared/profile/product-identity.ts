import { buildValues } from '../build-values.ts';

export const CN_PRODUCT = 'zevudazevud';
const INTERNATIONAL_PRODUCT = 'nuvikwork';

/** The product word of this build. Stored data and servers know the product by it. */
export const PRODUCT = buildValues.product;

export const IS_NUVIK_CN = PRODUCT === CN_PRODUCT;
export const IS_CN = IS_NUVIK_CN;
export const IS_CUSTOMER_PROFILE_BUILD = buildValues.isCustomerProfileBuild;

/** Names the application to the open-platform gateway. It is not secret. */
export const moderationGatewayAppKey = 'nuvikwork-desktop';

export const CONFIGURED_APP_ID_BASE = buildValues.appIdBase;
export const CONFIGURED_CDN_DOMAIN = buildValues.cdnDomain;
export const CONFIGURED_PUBLIC_WEBSITE_DOMAIN = buildValues.publicWebsiteDomain;

export type AppIdPlatform = 'mac' | 'hmos' | 'win';

export function isInternationalProduct(product: string | undefined): boolean {
  return product?.trim().toLowerCase() === INTERNATIONAL_PRODUCT;
}

/** Returns the platform word of the application id. Linux and unknown platforms share "win". */
export function resolveAppIdPlatform(platform = ''): AppIdPlatform {
  const name = platform.trim().toLowerCase();
  if (['darwin', 'mac', 'macos'].includes(name)) return 'mac';
  return ['openharmony', 'harmony', 'hmos'].includes(name) ? 'hmos' : 'win';
}

/** Returns the application id that the build configures, or empty text if it configures none. */
export function getConfiguredAppId(platform: AppIdPlatform, base = CONFIGURED_APP_ID_BASE): string {
  return base.trim() ? `${base.trim()}.${platform}` : '';
}
