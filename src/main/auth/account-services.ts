import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import { getLocalSessionTitles } from '#main/lib/data/chats/session-titles.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { NONPRODUCTION_ENVIRONMENTS } from '#shared/profile/manifest/nonproduction-environments.ts';
import { getAuthManagerV2 } from './accounts.ts';
import { executeAuthFetch } from './api/auth-fetch.ts';
import { type AccountServices, createAccountServices } from './create-account-services.ts';

/** Shows the credits of a personal account by wallet. */
const personalWalletExpressionGate = defineGate({
  key: 'personal-wallet-expression.enabled',
  defaultValue: false,
  rule: exactlyTrue,
});

let services: AccountServices | undefined;

export function getAccountServices(): AccountServices {
  const endpoints = getServiceEndpoints();
  services ??= createAccountServices({
    manager: getAuthManagerV2(),
    fetch: executeAuthFetch,
    createConfig: createApiConfigFor,
    openApiBaseOverride: () => endpoints.getOpenApiBaseOverride(),
    premiumContextPath: () => AppProfile.bizSource('auth', 'premiumAccountContextPath'),
    usagePolicy: () => AppProfile.effective?.usage?.policy,
    showsPersonalWallets: personalWalletExpressionGate.get,
    getLocalSessionTitles,
    devicesRequirePremiumSession() {
      const environment = endpoints.getDeploymentEnvironment();
      if (environment === 'production') return false;
      return NONPRODUCTION_ENVIRONMENTS[environment].trustedDeviceRequiresPremiumSession;
    },
    collectDeviceInfo: async (options) =>
      (await import('#main/lib/device/trusted-device-info.ts')).collectTrustedDeviceInfo(options),
    windows: getShell().windows,
    broadcast: (channel, notice) => desktopApiIpc.broadcast(channel, notice),
    tracking: trackingService,
    translate: t,
    log: createCategoryLogger('Account'),
  });
  return services;
}
