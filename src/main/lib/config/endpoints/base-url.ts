import {
  isDeploymentEnvironment,
  type ProductEndpoint,
  resolveNonProductionEnvironmentStrategy,
} from '#shared/profile/deployments.ts';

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

/**
 * Returns the main service origin from the device file, else the profile, else the session. Throws if the first
 * one that is set is malformed; it never falls through to the next.
 */
export function resolveNuvikWorkBaseUrl(
  environment: Readonly<Record<string, string | undefined>>,
  options: {
    getProfileEndpoint?: () => ProductEndpoint | undefined;
    getFallbackOrigin?: () => string | undefined;
  } = {},
): string {
  const name = isDeploymentEnvironment(environment.DOVRI_ENV)
    ? environment.DOVRI_ENV
    : 'production';
  const strategy = resolveNonProductionEnvironmentStrategy(name);
  const packaged = options.getProfileEndpoint?.()?.[strategy?.endpointField ?? 'baseUrl'];
  if (strategy?.requireBoundOrigin) {
    if (!packaged) throw new Error('Development main service origin is not configured');
    return normalizeNuvikWorkBaseUrl(packaged);
  }
  const address =
    environment.NUVIKWORK_BASE_URL?.trim() ||
    packaged?.trim() ||
    options.getFallbackOrigin?.()?.trim();
  if (!address) {
    throw new Error(`NuvikWork ${name} base URL is not configured by the current profile`);
  }
  return normalizeNuvikWorkBaseUrl(address);
}
