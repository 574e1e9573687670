import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { buildValues } from '#shared/build-values.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getClientConfigService } from '../client-config/client-config.ts';
import { resolveClientConfigSourceStrategies } from '../client-config/sources/resolve-sources.ts';
import type { OverrideIdentity } from '../profile-override/app-mode-ports.ts';
import { getProfileOverrideService } from '../profile-override/profile-override.ts';
import { createAccountRequest } from './account-api.ts';
import { AppModes } from './app-modes.ts';
import { availableEditions, availableEditionsModule } from './available-editions.ts';
import type { EditionCatalog } from './edition-catalog.ts';
import { industryAccessModule, peekPersistedIndustryEditionPolicy } from './mode-policy.ts';

const CONFIGURABLE_INDUSTRY_EDITIONS_FEATURE_KEY = 'industry-editions.configurable.enabled';

const configurableIndustryEditionsGate = defineGate<boolean | 'missing'>({
  key: CONFIGURABLE_INDUSTRY_EDITIONS_FEATURE_KEY,
  defaultValue: 'missing',
  rule: (value) => value === true,
});

let appModes: AppModes | undefined;

export function getAppModes(): AppModes {
  return (appModes ??= new AppModes({
    overrides: getProfileOverrideService(),
    profile: AppProfile,
    request: createAccountRequest({
      getManager: getAuthManagerV2,
      getProductionOrigin: () =>
        getServiceEndpoints().getDeploymentEnvironment() === 'production'
          ? AppProfile.auth.browserLoginDeployments().production?.origin
          : undefined,
    }),
    peekPersistedPolicy: (scope) =>
      peekPersistedIndustryEditionPolicy(scope, { throwOnError: true }),
    runAppModeAccessRefresh: (reason) => refreshModule(industryAccessModule, reason),
    resolvePolicySourceAuthorityKey,
    readAvailableEditions,
    getLanguage,
    mockScenario: buildValues.isPackaged ? undefined : process.env.NUVIKWORK_APP_MODE_MOCK,
    log: createCategoryLogger('AppModes'),
  }));
}

/** Makes the app modes follow the account, and checks the access policy again after sleep, until disposed. */
export function startAppModes(): Dispose {
  const modes = getAppModes();
  const reload = (): void => void modes.reloadCatalog();
  const handleSystemResume = (): void =>
    modes.checkpoints.beginOrgPolicyCheckpoint('system-resume');
  const subscriptions = [
    modes.connect(),
    availableEditions.onChange(reload),
    configurableIndustryEditionsGate.onChange(reload),
    getShell().power.onResumed(handleSystemResume),
  ];
  return () => disposeAll(subscriptions);
}

/** Fetches the access policy and the editions, after the service has announced a new configuration. */
export function refreshAppModes(): void {
  getAppModes().checkpoints.beginOrgPolicyCheckpoint('config-changed');
  void refreshModule(availableEditionsModule, 'config-changed');
}

async function readAvailableEditions(refresh: boolean): Promise<EditionCatalog> {
  if (configurableIndustryEditionsGate.get() !== true) {
    return { status: 'not-applicable', editions: [] };
  }
  if (refresh) await refreshModule(availableEditionsModule, 'edition-access');
  return availableEditions.get();
}

function refreshModule(lane: { sourceId: string; moduleKey: string }, reason: string) {
  const { sourceId, moduleKey } = lane;
  return getClientConfigService().awaitModuleRefresh(sourceId, moduleKey, 'force', reason);
}

function resolvePolicySourceAuthorityKey({ edition, orgId }: OverrideIdentity): string | undefined {
  const apiOrigin = getAuthManagerV2().getCommittedAuthContextSnapshot()?.sessionOrigin;
  if (!orgId || !apiOrigin) return undefined;
  return resolveClientConfigSourceStrategies({ edition, apiOrigin })
    .find(({ id }) => id === industryAccessModule.sourceId)
    ?.resolveSourceAuthorityKey();
}
