import { domains, featureOrigins, internationalOrigins } from './origins.ts';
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

export function getAppDownloadUrl(product = PRODUCT): string {
  return pageUrl(product, '/download', '/devizovev');
}

export function getDocsDomain(product = PRODUCT): string {
  if (product === CN_PRODUCT) return resolvePublicWebsiteDomain(product);
  return hostOf(internationalOrigins.docs);
}

/** Returns the address of a documentation page in the language of the interface. */
export function getDocUrl(page: string, language: string, product = PRODUCT): string {
  return `https://${getDocsDomain(product)}/docs/${language.startsWith('zh') ? 'zh' : 'en'}/${page}`;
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
export const APP_DOWNLOAD_URL = getAppDownloadUrl();
export const CDN_DOWNLOAD_DOMAIN =
  withDefaultCdnScheme(CONFIGURED_CDN_DOMAIN) || featureOrigins.downloads;
