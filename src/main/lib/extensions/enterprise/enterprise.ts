import * as z from 'zod';
import { getAccountServices } from '#main/auth/account-services.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { captureDataOwner, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getOrganizationApiBaseUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { getPersonalSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { CapabilitySettings } from '#shared/skills/enterprise-market.ts';
import { getIdentityExtensionStore } from '../identity-extensions/identity-extension-store.ts';
import { organizationApiClient } from '../organization/organization-api-client.ts';
import { withPluginRuntimeSourceWrite } from '../plugin-runtime/source-watchers/active-watchers.ts';
import { getPluginDirectories } from '../plugins/plugin-roots.ts';
import { getSkillMarket } from '../skill-market/skill-market.ts';
import { getEnterpriseConnectorHost } from './connector-host.ts';
import { createEnterpriseServices, type EnterpriseServices } from './enterprise-services.ts';
import { deliveryGate } from './guards.ts';
import { observePluginInstall } from './install/observe-plugin-install.ts';
import { createMarketplaceApiClient } from './market/create-api-client.ts';
import {
  isEnterprisePremiumClientMarketApiActive,
  isLegacyMarketFallbackBlocked,
  resolvePremiumMarketBase,
} from './market/premium-edition.ts';
import { PremiumMarketClient } from './market/premium-market.ts';

const entrySchema = z.object({
  publicMarketVisible: z.boolean(),
  personalUploadEnabled: z.boolean(),
  teamSubmissionEnabled: z.boolean(),
});

/** What each organisation allowed when it was last asked. */
const lastCapabilitySettings = defineSetting<Record<string, CapabilitySettings>>({
  key: 'internal:enterpriseCapabilitySettings',
  schema: z.record(
    z.string(),
    z.object({ skill: entrySchema, plugin: entrySchema, connector: entrySchema }),
  ),
  default: {},
  scope: 'identity',
});

let services: EnterpriseServices | undefined;

export function getEnterpriseServices(): EnterpriseServices {
  services ??= connectEnterpriseServices();
  return services;
}

function connectEnterpriseServices(): EnterpriseServices {
  const endpoints = getServiceEndpoints();
  const premium = new PremiumMarketClient(createMarketplaceApiClient(resolvePremiumMarketBase));
  return createEnterpriseServices({
    accounts: getAuthManagerV2,
    forceLogout: getAccountServices().forceLogout,
    api: createMarketplaceApiClient(getOrganizationApiBaseUrl),
    connectorApi: createMarketplaceApiClient(getOrganizationApiBaseUrl),
    premium: () => (isEnterprisePremiumClientMarketApiActive() ? premium : undefined),
    isLegacyMarketFallbackBlocked,
    isPremiumEdition: () => endpoints.isPremiumEdition(),
    fetchMarketplaceConfig: (id) => organizationApiClient.getMarketplaceConfig(id),
    lastSettings: {
      read: (organizationId) => getSetting(lastCapabilitySettings)[organizationId],
      write: (organizationId, settings) =>
        updateSetting(lastCapabilitySettings, (all) => ({ ...all, [organizationId]: settings })),
    },
    store: getIdentityExtensionStore(),
    deliveryGate,
    connectorHost: getEnterpriseConnectorHost,
    personalDirectories: (type) =>
      type === 'skill'
        ? [getPersonalSkillsDir()]
        : Object.values(getPluginDirectories().personalRoots()),
    withSourceWrite: withPluginRuntimeSourceWrite,
    observePluginInstall,
    getInstallScope: () => getSkillMarket().api.getInstallScope(),
    onManagedSetChanged: (notice) => desktopApiIpc.broadcast('managed-resources:changed', notice),
    fetch: (input, init) => getNetworkRuntime().getFetch()(input as string, init),
    tracking: trackingService,
    client: 'desktop',
    captureOwner: () => captureDataOwner(getChatIdentityScope()),
    now: Date.now,
    log: createCategoryLogger('EnterpriseMarket'),
  });
}
