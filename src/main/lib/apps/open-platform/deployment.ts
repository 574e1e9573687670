import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import {
  getServiceEndpoints,
  type ServiceEndpoints,
} from '#main/lib/config/endpoints/service-endpoints.ts';
import {
  createNuvikWorkApiConfig,
  type NuvikWorkApiConfig,
} from '#main/lib/config/product-api/api-config.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  type BrowserSessionBinding,
  type OpenPlatformMarketEndpoint,
  openPlatformMarketEndpointSchema,
} from '#shared/profile/static-records.ts';
import { isHttpsOrigin } from '#shared/profile/urls.ts';

/** Where the open platform of the current sign-in is. */
export interface OpenPlatformDeployment {
  readonly authOrigin: string;
  readonly webOrigin: string;
  readonly config: NuvikWorkApiConfig;
}

export interface DeploymentSources {
  readonly accounts: Pick<AuthManager, 'getOpenApiSessionContext'>;
  readonly readAuthOrigin: () => string;
  readonly readLoginOrigin: () => string | undefined;
  readonly readBindings: () => readonly BrowserSessionBinding[];
  readonly createConfig: () => NuvikWorkApiConfig;
  readonly readMarketEndpoint: () => OpenPlatformMarketEndpoint | undefined;
}

export function createDeploymentSources(
  accounts: DeploymentSources['accounts'],
  endpoints: ServiceEndpoints = getServiceEndpoints(),
): DeploymentSources {
  return {
    accounts,
    readAuthOrigin: () => endpoints.getOpenApiBaseOverride() ?? getOpenApiBaseUrl(endpoints),
    readLoginOrigin: () => endpoints.getBrowserLoginDeployment()?.origin,
    readBindings: () => AppProfile.auth.browserSessionBindings(),
    createConfig: () => createNuvikWorkApiConfig({}, endpoints),
    readMarketEndpoint: () => AppProfile.endpoints.openPlatformMarket,
  };
}

/** Returns undefined if the current sign-in has no open platform, or if its addresses do not belong together. */
export function resolveOpenPlatformDeployment(
  sources: DeploymentSources,
): OpenPlatformDeployment | undefined {
  const { authRealm, protocol } = sources.accounts.getOpenApiSessionContext();
  if (authRealm !== 'standard') return undefined;
  const isNative = protocol === 'native-oauth';
  try {
    const authOrigin = sources.readAuthOrigin();
    const sessionOrigin = isNative
      ? sources.readLoginOrigin()
      : sources.readBindings().find((binding) => binding.authOrigin === authOrigin)?.webOrigin;
    const config = sources.createConfig();
    const isConsistent =
      sessionOrigin === config.baseUrl && (!isNative || sessionOrigin === authOrigin);
    if (!sessionOrigin || !isConsistent || !isHttpsOrigin(sessionOrigin)) return undefined;
    const declared = sources.readMarketEndpoint();
    if (!declared) return { authOrigin, webOrigin: sessionOrigin, config };
    const endpoint = openPlatformMarketEndpointSchema.parse(declared);
    const isSame = endpoint.authOrigin === authOrigin && endpoint.sessionOrigin === sessionOrigin;
    return isSame ? { authOrigin, webOrigin: endpoint.origin, config } : undefined;
  } catch {
    // An endpoint that is missing or malformed is reported where the product itself uses it.
    return undefined;
  }
}
