import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import {
  createApiConfigFor,
  createNuvikWorkApiConfig,
  type NuvikWorkApiConfig,
} from '#main/lib/config/product-api/api-config.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getDesktopGrowthSource } from '#main/lib/observability/usage/desktop-growth.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { setTrackingUserSource } from '#main/lib/observability/tracking-user.ts';
import type { Guest, GuestOptions } from '#platform/shell/guests/api.ts';
import { type AsyncDispose, DisposableStore } from '#shared/async/disposable.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { AccountService } from './account-service.ts';
import { NuvikWorkApiSession } from './api/api-session.ts';
import { executeAuthFetch } from './api/auth-fetch.ts';
import { getOpenApiBaseUrl } from './api/base-urls.ts';
import { AuthManager } from './auth-manager.ts';
import { AuthStore, resolveAuthStoragePath } from './credential/auth-store.ts';
import { identitySafeStorage } from './credential/identity-safe-storage.ts';
import { forceAuthRefreshSetting, startForcedRefreshTimer } from './forced-refresh.ts';
import { SharedOwnerCache, sharedSessionIdentityDigest } from './identity/shared-owner.ts';
import { getAuthRuntimeProfileGeneration } from './profile-generation.ts';
import { startPatInjection } from './sign-in/pat-injection.ts';
import { resolvePremiumDeployment } from './sign-in/premium-deployment.ts';
import { cleanUpAfterLogout, createMainWebSessions } from './web-sessions/main-web-sessions.ts';
import type { WebSessions } from './web-sessions/web-sessions.ts';

let manager: AuthManager | undefined;
let webSessions: WebSessions | undefined;
const sharedOwners = new SharedOwnerCache();

export function getAuthManagerV2(): AuthManager {
  manager ??= createAuthManager();
  return manager;
}

/** Returns the name of the user who is signed in, if somebody is. */
export function findUserName(): string | undefined {
  return manager?.getUser()?.name || undefined;
}

export function getWebSessions(): WebSessions {
  webSessions ??= createMainWebSessions(() => getAuthManagerV2().getUser());
  return webSessions;
}

/** Opens a guest in the web session that all accounts share, once nothing of another account is left there. */
export async function createAccountGuest(options: GuestOptions): Promise<Guest> {
  await getWebSessions().prepareForAccount();
  return getShell().guests.create(options);
}

/** Restores the stored sign-in in the background and tells pages whenever their identity changes. */
export function initAuthManager(): AsyncDispose {
  const accounts = getAuthManagerV2();
  const log = createCategoryLogger('Auth');
  setTrackingUserSource(() => accounts.getUser());
  const resources = new DisposableStore();
  const disposals: AsyncDispose[] = [
    accounts.onLocalIdentityStatusChanged((change) => {
      desktopApiIpc.broadcast('local-identity:status', change);
    }),
    accounts.onAuthContextChanged((change) => {
      desktopApiIpc.broadcast('auth:context-changed', change);
      if (change.reason === 'expired') desktopApiIpc.broadcast('auth:expired', change);
      if (change.reason === 'login') desktopApiIpc.broadcast('auth:login-completed', change);
    }),
    accounts.start(),
    startPatInjection({
      manager: accounts,
      readEnvironment: () => getDeviceEnvironment().read(),
      log,
    }),
    startForcedRefreshTimer({
      manager: accounts,
      environment: process.env,
      isEnabledInSettings: getSetting(forceAuthRefreshSetting),
      onCompleted: (result) => desktopApiIpc.broadcast('auth:forced-refresh', result),
      log,
    }),
  ];
  for (const dispose of disposals) resources.add(dispose);
  return () => resources.dispose();
}

/** Creates a session that calls the product API as the signed-in account. */
export function createApiSession(
  config: NuvikWorkApiConfig = createNuvikWorkApiConfig(),
): NuvikWorkApiSession {
  const fetch = getNetworkRuntime().getFetch();
  return new NuvikWorkApiSession({
    config,
    // The session limits the whole request. Some answers take longer than the five minutes of the HTTP library.
    fetchImpl: (input, init) => fetch(input, { ...init, dovriRequestTimeoutMs: 0 }),
    resolveAuthManager: getAuthManagerV2,
  });
}

/** Returns the digest of the signed-in account that owns sessions when identities share their storage. */
export function captureSharedChatIdentityOwner({ bypassCache = false } = {}): string {
  const user = getAuthManagerV2().getUser();
  return bypassCache ? sharedSessionIdentityDigest(user) : sharedOwners.digestOf(user);
}

type LoginMethod = 'browser' | 'qr' | 'premium';

/** Returns which sign-in methods the window offers. */
export function getLoginMethods(): Record<LoginMethod | 'isPremiumDirect', boolean> {
  const { bizSource, policy, ui } = AppProfile;
  const deployment = getServiceEndpoints().getBrowserLoginDeployment();
  const hasQrCode = deployment?.authorizationStrategy === 'tamblo-loopback';
  const isPremiumDirect = policy.flag('auth.premiumDirectLogin');
  // Some products have a client of its own for the premium edition.
  const hasPremium =
    isPremiumDirect ||
    (ui.isVisibleOptIn('auth', 'premiumAccountConfig') &&
      !bizSource('auth', 'premiumClientDownloadUrl'));
  return {
    browser: isLoginMethodAllowed('browser'),
    qr: hasQrCode && isLoginMethodAllowed('qr'),
    premium: hasPremium && isLoginMethodAllowed('premium'),
    /** The premium sign-in starts at the profile's own service, without asking for an organisation. */
    isPremiumDirect,
  };
}

export function isLoginMethodAllowed(method: LoginMethod): boolean {
  return AppProfile.policy.allows('auth.methods.allowed', method);
}

function premiumAccountPaths(apiOrigin: string) {
  if (apiOrigin !== resolvePremiumDeployment()?.apiOrigin) return undefined;
  return {
    userInfoPath: AppProfile.bizSource('auth', 'premiumAccountContextPath'),
    accessStatusPath: AppProfile.bizSource('auth', 'premiumBizAccessStatusPath'),
  };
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
  const authorities = () => ({
    localIdentityAuthorities: AppProfile.auth.localIdentityAuthorities(),
    localIdentityAuthorityStrategies: AppProfile.auth.localIdentityAuthorityStrategies(),
  });
  return new AuthManager({
    store: new AuthStore({
      file,
      encryption: identitySafeStorage,
      deployment,
      authorities,
      defaultAuthority: getOpenApiBaseUrl,
      readsPlaintext: !IS_LOCAL_IDENTITY_PHASE1A,
      log,
    }),
    services: {
      deployment,
      premiumDeployment: resolvePremiumDeployment,
      readGrowthSource: getDesktopGrowthSource,
      fetch,
    },
    accounts: new AccountService({
      deployment,
      replacementPaths: premiumAccountPaths,
      createConfig: createApiConfigFor,
      fetch,
    }),
    authorities,
    sessionStrategies: () => AppProfile.auth.localIdentitySessionStrategies(),
    cleanUpAfterLogout: (ended, reason) => cleanUpAfterLogout(getWebSessions(), ended, reason),
    profileDeployment: () => AppProfile.deployment,
    profileGeneration: () => getAuthRuntimeProfileGeneration(AppProfile),
    bindSessionOrigin: (apiOrigin, options) =>
      endpoints.setSessionOriginOverride(apiOrigin, options),
    openApiBaseOverride: () => endpoints.getOpenApiBaseOverride(),
    openSignInPage: (url, signal) => getShell().app.openSignInPage(url, signal),
    language: getLanguage,
    track: (event) => trackingService.track(event),
    log,
  });
}
