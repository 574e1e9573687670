const invalidUrlMessage = 'NUVIKWORK_BASE_URL must be a valid HTTP URL';

/** Returns the origin of a bare HTTPS URL. Throws a `TypeError` that names the problem for anything else. */
export function normalizeNuvikWorkBaseUrl(address: string): string {
  let url: URL;
  try {
    url = new URL(address);
  } catch (cause) {
    throw new TypeError(invalidUrlMessage, { cause });
  }
  if (url.protocol !== 'https:' && url.protocol !== 'http:') throw new TypeError(invalidUrlMessage);
  if (url.protocol === 'http:') throw new TypeError('NUVIKWORK_BASE_URL must use HTTPS');
  if (url.username || url.password || url.search || url.hash) {
    throw new TypeError('NUVIKWORK_BASE_URL cannot include credentials, query, or fragment');
  }
  if (url.pathname !== '/') {
    throw new TypeError('NUVIKWORK_BASE_URL must be an origin without a path');
  }
  return url.origin;
}
