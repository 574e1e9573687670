interface AddressRule {
  /** Plain http is accepted beside https. */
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

/** An https address without user name and password, which holds only the parts that the rule names. */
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

/** Written exactly as its own origin: no path, not even "/", and a lower-case host. */
export function isHttpsOrigin(text: string): boolean {
  return isPlainAddress(text) && new URL(text).origin === text;
}

/** The same without a port. */
export function isExactHttpsOrigin(text: string): boolean {
  return isHttpsOrigin(text) && new URL(text).port === '';
}

/** The text when it is an https origin and nothing more. */
export function normalizeHttpsOrigin(text: string | null | undefined): string | undefined {
  const trimmed = text?.trim();
  return trimmed && isPlainAddress(trimmed) ? new URL(trimmed).origin : undefined;
}
