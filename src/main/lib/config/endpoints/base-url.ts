import { normalizeNuvikWorkBaseUrl } from '#shared/base-url.ts';
import {
  isDeploymentEnvironment,
  type ProductEndpoint,
  resolveNonProductionEnvironmentStrategy,
} from '#shared/profile/deployments.ts';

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
