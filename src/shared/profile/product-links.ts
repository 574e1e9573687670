import { domains, featureOrigins, internationalOrigins, siteOrigins } from './origins.ts';
import {
  CN_PRODUCT,
  CONFIGURED_CDN_DOMAIN,
  CONFIGURED_PUBLIC_WEBSITE_DOMAIN,
  PRODUCT,
} from './product-identity.ts';

export function resolvePublicWebsiteDomain(
  product = PRODUCT,
  configured = CONFIGURED_PUBLIC_WEBSITE_DOMAIN,
): string {
  return product === CN_PRODUCT ? configured || domains.main : hostOf(internationalOrigins.web);
}

export function getProductHomepageUrl(product = PRODUCT): string {
  return pageUrl(product, '', '/devizovev');
}

/** Returns undefined for the international product, which has no administration console. */
export function getAdminConsoleUrl(product = PRODUCT): string | undefined {
  return product === CN_PRODUCT ? `${siteUrl(product)}/admin` : undefined;
}

export function getPricingUrl(scope = 'personal', product = PRODUCT): string {
  return pageUrl(product, `/subscribe?scope=${encodeURIComponent(scope)}`, '/pricing');
}

export function getUsageUrl(product = PRODUCT): string {
  return pageUrl(product, '/app/settings/usage', '/account/usage');
}

export function getAppDownloadUrl(product = PRODUCT): string {
  return pageUrl(product, '/download', '/devizovev');
}

export function getCreditsRechargeUrl(product = PRODUCT): string {
  return pageUrl(
    product,
    '/subscribe?scope=personal&credits=true',
    '/checkout?commodity=resource_package',
  );
}

/** Returns the release notes page. Only the international one has an anchor for each version. */
export function getChangelogUrl(version?: string, product = PRODUCT): string {
  if (product === CN_PRODUCT) return `${siteOrigins.help}/nuvikwork/release-notes`;
  const anchor = version ? `#v${encodeURIComponent(version)}` : '';
  return `${siteUrl(product)}/changelog?page=1&type=dovriwork${anchor}`;
}

export function getDocsDomain(product = PRODUCT): string {
  if (product === CN_PRODUCT) return resolvePublicWebsiteDomain(product);
  return hostOf(internationalOrigins.docs);
}

/** Returns the address of a documentation page in the language of the interface. */
export function getDocUrl(page: string, language: string, product = PRODUCT): string {
  return `https://${getDocsDomain(product)}/docs/${language.startsWith('zh') ? 'zh' : 'en'}/${page}`;
}

export function getShareLinkDomain(testEnvironment = false, product = PRODUCT): string {
  if (product === CN_PRODUCT) return resolvePublicWebsiteDomain(product);
  return hostOf(testEnvironment ? internationalOrigins.testShare : internationalOrigins.share);
}

/** Puts "https://" before a domain that has no scheme. Empty input stays empty. */
export function withDefaultCdnScheme(value = ''): string {
  return !value || /^https?:\/\//i.test(value) ? value : `https://${value}`;
}

function pageUrl(product: string, cnPath: string, internationalPath: string): string {
  return siteUrl(product) + (product === CN_PRODUCT ? cnPath : internationalPath);
}

function siteUrl(product: string): string {
  return `https://${resolvePublicWebsiteDomain(product)}`;
}

function hostOf(origin: string): string {
  return new URL(origin).host;
}

export const PUBLIC_WEBSITE_DOMAIN = resolvePublicWebsiteDomain();
export const PUBLIC_WEBSITE_URL = siteUrl(PRODUCT);
export const PRODUCT_HOMEPAGE_URL = getProductHomepageUrl();
export const ADMIN_CONSOLE_URL = getAdminConsoleUrl();
export const PRICING_URL = getPricingUrl();
export const USAGE_URL = getUsageUrl();
export const APP_DOWNLOAD_URL = getAppDownloadUrl();
export const CREDITS_RECHARGE_URL = getCreditsRechargeUrl();
export const CHANGELOG_URL = getChangelogUrl();
export const DOCS_DOMAIN = getDocsDomain();
export const SHARE_LINK_DOMAIN = getShareLinkDomain();
export const TEST_SHARE_LINK_DOMAIN = getShareLinkDomain(true);
export const CDN_DOWNLOAD_DOMAIN =
  withDefaultCdnScheme(CONFIGURED_CDN_DOMAIN) || featureOrigins.downloads;
