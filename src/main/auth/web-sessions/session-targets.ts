import { isHttpUrl } from '#shared/profile/urls.ts';

/** The sites whose cookies and storage a clearing removes. */
export interface MarketSessionTargets {
  cookieUrls: string[];
  storageOrigins: string[];
  includeSubdomains?: boolean;
}

/** Returns the targets for the HTTP addresses among the values, in their order and without duplicates. */
export function targetsOf(addresses: readonly unknown[]): MarketSessionTargets {
  const urls = addresses.flatMap((address) =>
    typeof address === 'string' && isHttpUrl(address) ? new URL(address) : [],
  );
  return {
    cookieUrls: [...new Set(urls.map(({ href }) => href))],
    storageOrigins: [...new Set(urls.map(({ origin }) => origin))],
  };
}
