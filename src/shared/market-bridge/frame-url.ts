import { getThemeFamily } from './theme-family.ts';

interface FrameUrlOptions {
  baseUrl: string;
  theme: string;
  language: string;
  authCode?: string;
  appVersion?: string;
  displayMode?: string;
  resourceType?: string;
}

const clientId = 'nuvikwork';

/** Adds what a market page must know to its address. */
export function buildMarketFrameUrl({
  baseUrl,
  theme,
  language,
  authCode,
  appVersion,
  displayMode = 'fullPage',
  resourceType,
}: FrameUrlOptions): string {
  const url = new URL(baseUrl);
  const { searchParams } = url;
  if (!searchParams.has('client')) searchParams.set('client', clientId);
  searchParams.set('channel', 'desktop');
  searchParams.set('theme', getThemeFamily(theme));
  searchParams.set('themeVariant', theme);
  searchParams.set('lang', language);
  searchParams.set('displayMode', displayMode);
  if (appVersion) searchParams.set('appVersion', appVersion);
  if (resourceType) searchParams.set('resourceType', resourceType);
  if (authCode) searchParams.set('token', authCode);
  return url.href;
}
