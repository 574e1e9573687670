import type { GuestCookie } from '../guests/api.ts';

/** A cookie as the browser describes it. One that ends with the browser expires at -1. */
export interface BrowserCookie extends Required<
  Omit<GuestCookie, 'sameSite' | 'expires' | 'partitionKey'>
> {
  expires: number;
  sameSite?: GuestCookie['sameSite'];
}

export function toGuestCookie({ expires, ...cookie }: BrowserCookie): GuestCookie {
  const { name, value, domain, path, secure, httpOnly, sameSite } = cookie;
  const attributes = { name, value, domain, path, secure, httpOnly, sameSite };
  return expires < 0 ? attributes : { ...attributes, expires };
}

/** Returns whether the browser would send the cookie to the URL. */
export function isSentTo(
  { domain, path, secure }: Pick<GuestCookie, 'domain' | 'path' | 'secure'>,
  url: URL,
): boolean {
  if (secure && url.protocol !== 'https:') return false;
  const host = domain.replace(/^\./, '');
  const isHost = url.hostname === host || (domain !== host && url.hostname.endsWith(`.${host}`));
  const folder = path.endsWith('/') ? path : `${path}/`;
  return isHost && (url.pathname === path || url.pathname.startsWith(folder));
}
