import { isRecord } from '#shared/json.ts';
import { featureOrigins, nonProductionOrigins, tambloOrigins } from '#shared/profile/origins.ts';
import { PRODUCT } from '#shared/profile/product-identity.ts';
import { normalizeHttpsOrigin } from '#shared/profile/urls.ts';
import { resolveOpenApiDomain, toApiBaseUrl } from './domains.ts';
import { getServiceEndpoints, type ServiceEndpoints } from './service-endpoints.ts';

// The environment variables here are developer overrides. They are returned unchecked, and the client that
// builds a request validates them.

/** Returns the messaging product's API, at which channels are registered. */
export function getTambloRegistrationBaseUrl(endpoints = getServiceEndpoints()): string {
  const { openApi, preReleaseOpenApi } = tambloOrigins;
  const usePreRelease = endpoints.readDeviceVariable('DEVIZOVEV_CONNECT_TAMBLO_PRE');
  if (usePreRelease === 'true') return preReleaseOpenApi;
  if (usePreRelease === 'false') return openApi;
  return (
    endpoints.getDeploymentServices()?.tambloRegistrationBaseUrl ??
    (endpoints.getDeploymentEnvironment() === 'test' ? preReleaseOpenApi : openApi)
  );
}

export function getSkillApiBaseUrl(endpoints = getServiceEndpoints()): string {
  const message = 'Resolved Skill API base URL';
  return (
    readOverride(endpoints, message, {
      env: endpoints.readDeviceVariable('SKILL_API_BASE_URL'),
      profile: customerSource(endpoints, 'skills', 'apiBaseUrl'),
    }) ?? resolveServiceUrl(endpoints, message, '/mind')
  );
}

export function getPluginApiBaseUrl(endpoints = getServiceEndpoints()): string {
  return (
    readOverride(endpoints, 'Resolved plugin market API base URL', {
      env: endpoints.readVariable('PLUGIN_API_BASE_URL'),
      profile: customerSource(endpoints, 'plugins', 'apiBaseUrl'),
    }) ?? getSkillApiBaseUrl(endpoints)
  );
}

export function getOrganizationApiBaseUrl(endpoints = getServiceEndpoints()): string {
  const message = 'Resolved Organization API base URL';
  const env = endpoints.readDeviceVariable('ORG_API_BASE_URL');
  return readOverride(endpoints, message, { env }) ?? resolveServiceUrl(endpoints, message);
}

/** Returns the base URL of the session management service. */
export function getTovuApiBaseUrl(endpoints = getServiceEndpoints()): string {
  const message = 'Resolved Tovu API base URL';
  const env = endpoints.readDeviceVariable('TOVU_API_BASE_URL');
  return readOverride(endpoints, message, { env }) ?? resolveServiceUrl(endpoints, message);
}

/** Returns the base URL of the service that connects chat platforms whose bots need a public address. */
export function getImGatewayBaseUrl(endpoints = getServiceEndpoints()): string {
  const own = endpoints.getDeploymentServices()?.imGatewayBaseUrl;
  return own ?? resolveServiceUrl(endpoints, 'Resolved IM gateway base URL', '/im-gateway');
}

export function getUpgradeQueryUrl(
  endpoints = getServiceEndpoints(),
  isUpgradeTestEnv = endpoints.getDeploymentEnvironment() === 'test',
): string {
  const origin = isUpgradeTestEnv ? featureOrigins.preReleaseUpgrade : featureOrigins.upgrade;
  const override = readOverride(endpoints, 'Resolved upgrade query URL', {
    env: endpoints.readVariable('DEVIZOVEV_UPGRADE_ENDPOINT'),
    profile: customerSource(endpoints, 'upgrade', 'queryUrl'),
  });
  return override ?? `${origin}/v1/query`;
}

/** Returns the origin of the premium edition's central upgrade service. An invalid source is ignored. */
export function getCentralUpgradeBaseUrl(endpoints = getServiceEndpoints()): string {
  const message = 'Resolved central upgrade base URL from';
  const url = normalizeHttpsOrigin(endpoints.profile.bizSource('upgrade', 'premiumCentralBaseUrl'));
  if (url) {
    endpoints.logResolution(`${message} profile/env-local override`, { url });
    return url;
  }
  endpoints.logResolution(`${message} online central service`, { region: 'cn' });
  return featureOrigins.centralUpgrade;
}

/** Returns the application marketplace, or undefined if none is configured. */
export function readAppMarketplaceApiBaseUrl(
  endpoints = getServiceEndpoints(),
): string | undefined {
  return (
    endpoints.readVariableOnce('NUVIKWORK_NKAPP_MARKETPLACE_API_BASE_URL') ??
    (endpoints.profile.bizSource('nkapps', 'marketplaceApiBaseUrl')?.trim() || undefined)
  );
}

/**
 * Returns the VM image version to use, given the setting "vmVersionOverride". The override lapses as soon as
 * the built-in image or the client build differs from those that it was made for.
 */
export function getEffectiveVmVersion(
  override: unknown,
  current: { builtInVersion: string; clientBuildId: string },
): string {
  const { version, baseVersion, baseClientBuild } = isRecord(override) ? override : {};
  const applies =
    baseVersion === current.builtInVersion && baseClientBuild === current.clientBuildId;
  return (applies && typeof version === 'string' && version.trim()) || current.builtInVersion;
}

/** Returns the environment's override, else the profile's, and logs which one applied. */
function readOverride(
  endpoints: ServiceEndpoints,
  message: string,
  { env, profile }: { env: string | undefined; profile?: string },
): string | undefined {
  const url = env || profile;
  if (!url) return undefined;
  endpoints.logResolution(`${message} from ${env ? 'env' : 'profile'} override`, { url });
  return url;
}

/** Only a customer profile may redirect a service. */
function customerSource(
  { profile }: ServiceEndpoints,
  module: 'skills' | 'plugins' | 'upgrade',
  key: string,
): string | undefined {
  return profile.isCustomerProfile ? profile.bizSource(module, key)?.trim() : undefined;
}

function resolveServiceUrl(endpoints: ServiceEndpoints, message: string, path = ''): string {
  const direct = endpoints.getDeploymentServices()?.apiBaseUrl;
  if (direct) return (endpoints.getSessionOriginOverride() ?? direct) + path;
  const isTest = endpoints.getDeploymentEnvironment() === 'test';
  const domain = isTest
    ? new URL(nonProductionOrigins.test.gateway).host
    : resolveOpenApiDomain(endpoints);
  const url = toApiBaseUrl(domain) + path;
  endpoints.logResolution(message, {
    env: isTest ? 'test' : 'prod',
    url,
    domain,
    product: PRODUCT,
  });
  return url;
}
