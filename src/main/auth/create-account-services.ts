import type { NuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import type { collectTrustedDeviceInfo } from '#main/lib/device/trusted-device-info.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import type { Windows } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { TRUSTED_DEVICE_STATUS_CHANGED_CHANNEL } from '#shared/auth-events.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { OpenApi } from './api/open-api.ts';
import type { AuthManager } from './auth-manager.ts';
import { broadcastForceLogoutNotice } from './force-logout/force-logout-notice.ts';
import { ForceLogoutTasks } from './force-logout/force-logout-tasks.ts';
import { ForceLogout } from './force-logout/force-logout.ts';
import { NotificationChannel } from './notifications/notification-channel.ts';
import type { StrategyContext } from './notifications/strategies.ts';
import { TrustedDeviceApi } from './trusted-device/trusted-device-api.ts';
import { TrustedDeviceGate } from './trusted-device/trusted-device-gate.ts';
import { TrustedDeviceTelemetry } from './trusted-device/trusted-device-telemetry.ts';
import { AccountRequests } from './usage/account-requests.ts';
import { AccountUsageService } from './usage/account-usage.ts';
import { OrganizationEnvironment } from './usage/organization-environment.ts';
import { resolveBillingSource, resolveQuotaCycleSource } from './usage/usage-sources.ts';

export interface AccountServicesDeps {
  manager: AuthManager;
  fetch: typeof globalThis.fetch;
  createConfig: (baseUrl: string) => NuvikWorkApiConfig;
  openApiBaseOverride: () => string | undefined;
  premiumContextPath: () => string | undefined;
  usagePolicy: () => { billingSource?: string; quotaCycleSource?: string } | undefined;
  showsPersonalWallets: () => boolean;
  getLocalSessionTitles: (sessionIds: string[]) => ReadonlyMap<string, string>;
  devicesRequirePremiumSession: () => boolean;
  collectDeviceInfo: typeof collectTrustedDeviceInfo;
  windows: Pick<Windows, 'all'>;
  broadcast: (
    channel: typeof TRUSTED_DEVICE_STATUS_CHANGED_CHANNEL | 'auth:seat-status-changed',
    notice: { timestamp: number },
  ) => void;
  tracking: Pick<TrackingService, 'track' | 'trackImmediate'>;
  translate: (key: 'auth.quotaCycleUnavailable') => string;
  log: CategoryLogger;
}

/** The refreshers of state that other areas own. */
type ForeignRefreshers = Pick<
  StrategyContext,
  'refreshFullConfig' | 'refreshConfigModules' | 'refreshMarketCapabilitySettings'
>;

export interface AccountServices {
  api: OpenApi;
  requests: AccountRequests;
  usage: AccountUsageService;
  environment: OrganizationEnvironment;
  forceLogout: ForceLogout;
  forceLogoutTasks: ForceLogoutTasks;
  trustedDevice: TrustedDeviceGate;
  /** Follows each sign-in and the server's notifications until disposed. */
  start: (refreshers: ForeignRefreshers) => Dispose;
}

/** Builds the services that act for the signed-in account and connects them to each other. */
export function createAccountServices(deps: AccountServicesDeps): AccountServices {
  const { manager, usagePolicy, tracking, log } = deps;
  const api = new OpenApi({ ...deps, session: () => manager.getOpenApiSessionContext() });
  const requests = new AccountRequests({ ...deps, api });
  const forceLogout = new ForceLogout({
    manager: () => manager,
    broadcastNotice: (prompt) => broadcastForceLogoutNotice(prompt, deps),
    track: (event) => tracking.track(event),
    log,
  });
  const services = {
    api,
    requests,
    forceLogout,
    forceLogoutTasks: new ForceLogoutTasks({ manager, api, forceLogout, log }),
    environment: new OrganizationEnvironment({ manager, requests, log }),
    usage: new AccountUsageService({
      ...deps,
      requests,
      billingSource: () => resolveBillingSource(usagePolicy()?.billingSource, api),
      quotaCycleSource: () => resolveQuotaCycleSource(usagePolicy()?.quotaCycleSource, requests),
    }),
    trustedDevice: new TrustedDeviceGate({
      ...deps,
      api: new TrustedDeviceApi({ api }),
      telemetry: new TrustedDeviceTelemetry({ ...deps, accountId: () => manager.getUser()?.id }),
      requiresPremiumSession: deps.devicesRequirePremiumSession,
      broadcast: (notice) => deps.broadcast(TRUSTED_DEVICE_STATUS_CHANGED_CHANNEL, notice),
    }),
  };
  return { ...services, start: (refreshers) => start(services, refreshers, deps) };
}

function start(
  services: Omit<AccountServices, 'start'>,
  refreshers: ForeignRefreshers,
  { manager, broadcast, log }: AccountServicesDeps,
): Dispose {
  const { api, environment, forceLogout, forceLogoutTasks, trustedDevice } = services;
  const context: StrategyContext = {
    ...refreshers,
    logger: log,
    refreshEnvironmentVariables: () => environment.refreshEnvironmentVariables('notification'),
    handleForceLogoutEvent: () => forceLogoutTasks.handleForceLogoutEvent(),
    handleTrustedDeviceRequestResult: (param) =>
      trustedDevice.handleTrustedDeviceRequestResult(param),
    handleTrustedDeviceRequestReviewed: () => trustedDevice.handleTrustedDeviceRequestReviewed(),
    handleUserDeletedEvent: () => forceLogout.handleUserDeletedEvent(),
    handleUserDisabledEvent: () => forceLogout.handleUserDisabledEvent(),
    async handleSeatChanged() {
      const isAnswered = await manager.refreshAccess();
      if (isAnswered) broadcast('auth:seat-status-changed', { timestamp: Date.now() });
      return isAnswered;
    },
  };
  // Each confirmation of the identity also catches up with what was announced while the application was closed.
  const catchUp = (): void => {
    if (!manager.isIdentityCalibrated() || manager.isBusinessCredentialBlocked()) return;
    void manager.ensureUserPlan();
    if (!manager.getUser()?.isBiz) return;
    void trustedDevice.checkAccess();
    void forceLogoutTasks.handleForceLogoutEvent();
    void environment.refreshEnvironmentVariables('identity-calibrated');
  };
  const disposers = [
    manager.onIdentityCalibrated(catchUp),
    new NotificationChannel({ manager, api, context }).start(),
    () => trustedDevice.dispose(),
  ];
  catchUp();
  return () => {
    disposeAll(disposers);
  };
}
