import { loadDovriDotEnv } from '#main/lib/config/device-environment/device-environment.ts';
import { resolveOpenApiDomain, toApiBaseUrl } from '#main/lib/config/endpoints/domains.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { nonProductionOrigins } from '#shared/profile/origins.ts';

export interface ConfigServiceParams {
  baseUrl: string;
  env?: string;
}

type Environment = Readonly<Record<string, string | undefined>>;

/** Returns where the remote configuration service lives. */
export function resolveConfigServiceParams(
  file: Environment = loadDovriDotEnv(),
  environment: Environment = process.env,
  endpoints = getServiceEndpoints(),
): ConfigServiceParams {
  const override = file.DOVRI_CONFIG_SERVICE_URL || environment.DOVRI_CONFIG_SERVICE_URL;
  if (override) return { baseUrl: withScheme(override) };
  const deployed = endpoints.getDeploymentServices()?.configServiceBaseUrl;
  if (deployed) return { baseUrl: deployed };
  if (file.DOVRI_ENV === 'test') return { baseUrl: nonProductionOrigins.test.gateway };
  return { baseUrl: toApiBaseUrl(resolveOpenApiDomain(endpoints)) };
}

/** Returns the key under which everything that came from this service is cached. */
export function configServiceSourceKey({ baseUrl, env }: ConfigServiceParams): string {
  return JSON.stringify([baseUrl || null, env || 'production']);
}

/** The access token is sent to this address, so only a service on this computer defaults to plain HTTP. */
function withScheme(address: string): string {
  if (/^https?:\/\//i.test(address)) return address;
  const plain = `http://${address}`;
  const isLocal = URL.canParse(plain) && isLoopbackHost(new URL(plain).hostname);
  return isLocal ? plain : `https://${address}`;
}
