import { serviceOrigins } from './origins.ts';

const website = serviceOrigins.account;

export const PUBLIC_WEBSITE_DOMAIN = new URL(website).host;
export const PRODUCT_HOMEPAGE_URL = website;
export const ADMIN_CONSOLE_URL = `${website}/admin`;
export const USAGE_URL = `${website}/app/settings/usage`;
export const APP_DOWNLOAD_URL = `${website}/download`;
export const CREDITS_RECHARGE_URL = `${website}/subscribe?scope=personal&credits=true`;

export function getPricingUrl(scope = 'personal'): string {
  return `${website}/subscribe?scope=${encodeURIComponent(scope)}`;
}
