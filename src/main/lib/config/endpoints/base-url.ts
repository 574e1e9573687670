import {
  type DeploymentEnvironment,
  isDeploymentEnvironment,
  type ProductEndpoint,
} from '#shared/profile/deployments.ts';
import { parseUrl } from '#shared/profile/urls.ts';

const endpointFields = {
  production: 'baseUrl',
  test: 'testBaseUrl',
  staging: 'stagingBaseUrl',
  dev: 'devBaseUrl',
} as const satisfies Record<DeploymentEnvironment, keyof ProductEndpoint>;

/** The https origin of an address that names nothing else; anything else throws and says what is wrong. */
export function normalizeNuvikWorkBaseUrl(address: string): string {
  const url = parseUrl(address);
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:') {
    throw new TypeError('NUVIKWORK_BASE_URL must be a valid HTTP URL');
  }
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
 * The origin of the product's API: what the device says, then the profile, then the session. The first that
 * is set counts; if it is malformed, the call throws rather than send anything to the next one.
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
  const packaged = options.getProfileEndpoint?.()?.[endpointFields[name]];
  if (name === 'dev') {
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
