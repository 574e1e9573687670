import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import {
  createNuvikWorkApiConfig,
  type NuvikWorkApiConfig,
} from '#main/lib/config/product-api/api-config.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { AccountService } from './account-service.ts';
import { NuvikWorkApiSession } from './api/api-session.ts';
import { executeAuthFetch } from './api/auth-fetch.ts';
import { AuthManager } from './auth-manager.ts';
import { AuthStore, resolveAuthStoragePath } from './credential/auth-store.ts';
import { startForcedRefreshTimer } from './forced-refresh.ts';
import { getAuthRuntimeProfileGeneration } from './profile-generation.ts';
import { OAuthClient } from './sign-in/oauth-client.ts';
import { startPatInjection } from './sign-in/pat-injection.ts';

let manager: AuthManager | undefined;

export function getAuthManagerV2(): AuthManager {
  manager ??= createAuthManager();
  return manager;
}

/** Restores the stored sign-in in the background and tells pages whenever their identity changes. */
export function initAuthManager(): AsyncDispose {
  const accounts = getAuthManagerV2();
  const log = createCategoryLogger('Auth');
  const ends = [
    accounts.onLocalIdentityStatusChanged((change) => {
      desktopApiIpc.broadcast('local-identity:status', change);
    }),
    accounts.start(),
    startPatInjection({
      manager: accounts,
      readEnvironment: () => getDeviceEnvironment().read(),
      log,
    }),
    startForcedRefreshTimer({ manager: accounts, environment: process.env, log }),
  ];
  return async () => {
    for (const end of ends) await end();
  };
}

/** Asks the product's API as the signed-in account, at the address that counts right now. */
export function createApiSession(
  config: NuvikWorkApiConfig = createNuvikWorkApiConfig(),
): NuvikWorkApiSession {
  const fetchImpl = getNetworkRuntime().getFetch();
  return new NuvikWorkApiSession({ config, fetchImpl, resolveAuthManager: getAuthManagerV2 });
}

function createAuthManager(): AuthManager {
  const endpoints = getServiceEndpoints();
  const deployment = () => endpoints.getBrowserLoginDeployment();
  const fetch = executeAuthFetch;
  const log = createCategoryLogger('Auth');
  const file = resolveAuthStoragePath(
    getDeviceUserDataDir(),
    endpoints.getDeploymentEnvironment(),
    deployment()?.origin,
  );
  return new AuthManager({
    store: new AuthStore({ file, secrets: () => getShell().secrets, log }),
    oauth: new OAuthClient({ deployment, fetch }),
    accounts: new AccountService({
      deployment,
      createConfig: (baseUrl) => createNuvikWorkApiConfig(() => baseUrl),
      fetch,
    }),
    authorities: () => ({
      localIdentityAuthorities: AppProfile.auth.localIdentityAuthorities(),
      localIdentityAuthorityStrategies: AppProfile.auth.localIdentityAuthorityStrategies(),
    }),
    profileDeployment: () => AppProfile.deployment,
    profileGeneration: () => getAuthRuntimeProfileGeneration(AppProfile),
    bindSessionOrigin: (apiOrigin) => endpoints.setSessionOriginOverride(apiOrigin),
    openExternal: (url) => getShell().app.openExternal(url),
    language: getLanguage,
    track: (event) => trackingService.track(event),
    log,
  });
}
