import path from 'node:path';
import {
  createNuvikWorkApiConfig,
  type NuvikWorkApiConfig,
} from '#main/lib/config/product-api/api-config.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { desktopApiIpc } from '#main/lib/desktop-api/desktop-api-ipc.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { resolveNonProductionEnvironmentStrategy } from '#shared/profile/deployments.ts';
import { AccountService } from './account-service.ts';
import { NuvikWorkApiSession } from './api/api-session.ts';
import { AuthManager } from './auth-manager.ts';
import { AuthStore } from './credential/auth-store.ts';
import { OAuthClient } from './sign-in/oauth-client.ts';

let manager: AuthManager | undefined;

export function getAuthManagerV2(): AuthManager {
  manager ??= createAuthManager();
  return manager;
}

/** Restores the stored sign-in in the background and tells pages whenever their identity changes. */
export function initAuthManager(): Dispose {
  const accounts = getAuthManagerV2();
  const ends = [
    accounts.onLocalIdentityStatusChanged((change) => {
      desktopApiIpc.broadcast('local-identity:status', change);
    }),
    accounts.start(),
  ];
  return () => ends.forEach((end) => end());
}

/** Asks the product's API as the signed-in account, at the address that counts right now. */
export function createApiSession(
  config: NuvikWorkApiConfig = createNuvikWorkApiConfig(),
): NuvikWorkApiSession {
  const fetchImpl = getNetworkRuntime().getFetch();
  return new NuvikWorkApiSession({ config, fetchImpl, tokens: getAuthManagerV2().tokens });
}

function createAuthManager(): AuthManager {
  const endpoints = getServiceEndpoints();
  const deployment = () => endpoints.getBrowserLoginDeployment();
  const fetch = getNetworkRuntime().getFetch();
  const log = createCategoryLogger('Auth');
  return new AuthManager({
    store: new AuthStore({ file: credentialFile(), secrets: () => getShell().secrets, log }),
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
    bindSessionOrigin: (apiOrigin) => endpoints.setSessionOriginOverride(apiOrigin),
    openExternal: (url) => getShell().app.openExternal(url),
    language: getLanguage,
    track: (event) => trackingService.track(event),
    log,
  });
}

/** Each deployment keeps its own sign-in, so that trying out another one ends none. */
function credentialFile(): string {
  const endpoints = getServiceEndpoints();
  const strategy = resolveNonProductionEnvironmentStrategy(endpoints.getDeploymentEnvironment());
  const scope = strategy?.isolation(endpoints.getBrowserLoginDeployment()?.origin ?? '').authScope;
  return path.join(getDeviceUserDataDir(), scope ? `auth.${scope}.dat` : 'auth.dat');
}
