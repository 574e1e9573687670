interface AddressRule {
  /** Whether http is accepted as well as https. */
  http?: boolean;
  path?: boolean;
  query?: boolean;
  fragment?: boolean;
}

export function parseUrl(text: string): URL | undefined {
  return URL.canParse(text) ? new URL(text) : undefined;
}

export function isHttpUrl(text: string): boolean {
  const protocol = parseUrl(text)?.protocol;
  return protocol === 'https:' || protocol === 'http:';
}

export function isHttpsUrl(text: string): boolean {
  return parseUrl(text)?.protocol === 'https:';
}

/** Returns true for an HTTPS URL without credentials that has only the components that the rule allows. */
export function isPlainAddress(text: string, rule: AddressRule = {}): boolean {
  const url = parseUrl(text);
  if (!url || url.username || url.password) return false;
  if (url.protocol !== 'https:' && !(rule.http && url.protocol === 'http:')) return false;
  return (
    (rule.path || url.pathname === '/') &&
    (rule.query || url.search === '') &&
    (rule.fragment || url.hash === '')
  );
}

/** Returns true for an HTTPS URL without credentials or a fragment. */
export function isPublicHttpsUrl(url: unknown): boolean {
  return typeof url === 'string' && isPlainAddress(url, { path: true, query: true });
}

/** Returns true if the text equals its own HTTPS origin: a lower-case host and no path, not even "/". */
export function isHttpsOrigin(text: string): boolean {
  return isPlainAddress(text) && new URL(text).origin === text;
}

/** Like `isHttpsOrigin`, but also refuses a port. */
export function isExactHttpsOrigin(text: string): boolean {
  return isHttpsOrigin(text) && new URL(text).port === '';
}

/** Returns the origin of a bare HTTPS URL, or undefined for anything else. */
export function normalizeHttpsOrigin(text: string | null | undefined): string | undefined {
  const trimmed = text?.trim();
  return trimmed && isPlainAddress(trimmed) ? new URL(trimmed).origin : undefined;
}
