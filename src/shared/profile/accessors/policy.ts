import { mergeRuntime } from '../merge.ts';
import {
  type FlagPolicyKey,
  isOpenPolicyList,
  isPolicyListAllowed,
  type ListPolicyKey,
  resolveFlagPolicy,
  resolveListPolicy,
} from '../policies.ts';
import type { ProfileState } from '../profile-state.ts';

const noIds: readonly string[] = Object.freeze([]);

const imSdkDefaults = {
  enabled: true,
  appKey: 'nuvikwork-desktop',
  gatewayNamespace: 'nuvikwork-desktop',
};

const minute = 60_000;
const nkappAutoUpdateDefaults = {
  enabled: false,
  startupDelayMs: minute / 2,
  intervalMs: 6 * 60 * minute,
  maxCandidateAgeMs: 7 * 24 * 60 * minute,
};

export function policyAccessors(profile: ProfileState) {
  const flag = (key: FlagPolicyKey): boolean =>
    resolveFlagPolicy(profile.currentRuntime(), key, profile.appModeId);
  const list = (key: ListPolicyKey): readonly string[] =>
    resolveListPolicy(profile.currentRuntime(), key);
  const allows = (key: ListPolicyKey, id: string): boolean => isPolicyListAllowed(list(key), id);
  const nkapps = () => profile.effective?.nkapps?.policy;

  return {
    flag,
    list,
    isOpen: (key: ListPolicyKey): boolean => isOpenPolicyList(list(key)),
    allows,
    // For code that may run before bootstrap: what is controlled stays off until the profile is there.
    flagWhenReady: (key: FlagPolicyKey): boolean => profile.isReady && flag(key),
    allowsWhenReady: (key: ListPolicyKey, id: string): boolean =>
      profile.isReady && allows(key, id),

    flicko: flickoAccessors(profile),
    collaborationSpace: {
      localCredentialHosts: (): readonly string[] =>
        profile.packaged?.static.packaging.collaborationLocalCredentialHosts ?? noIds,
      imConversationBinding: () =>
        profile.effective?.collaborationSpace?.policy?.imConversationBinding ?? 'group-id',
      imSdkConfiguration: () =>
        mergeRuntime(imSdkDefaults, profile.effective?.collaborationSpace?.policy?.imSdk),
    },
    /** Each environment of the caller has an origin of its own, which only the profile outranks. */
    feltoDesktopLogin: (defaultOrigin?: string) => ({
      origin: profile.effective?.connectors?.policy?.feltoDesktopLogin?.origin ?? defaultOrigin,
    }),

    /** The only settings whose change makes a model catalogue out of date. */
    modelCatalogRefreshConfiguration: () => ({
      models: profile.effective?.models,
      modelGateway: profile.effective?.agent?.modelGateway,
      modelGatewayRoute: profile.effective?.agent?.policy?.modelGatewayRoute,
      runtimeServices: profile.effective?.agent?.policy?.runtimeServices,
      authSources: profile.effective?.auth?.sources,
    }),
    modelCatalogIdentityCalibrationWaitMs: (): number =>
      profile.effective?.models?.policy?.catalog?.identityCalibrationWaitMs ?? 0,

    recruitmentWorkbenchId: (): string | undefined =>
      profile.effective?.tracking?.policy?.recruitmentWorkbenchId || undefined,
    hiddenQuickPromptCategories: (): readonly string[] =>
      profile.currentRuntime().homepage?.policy?.quickPrompts?.hideCategories ?? noIds,
    disallowedSearchTools(): string[] {
      const { webSearch, imageSearch } = profile.effective?.search?.policy ?? {};
      return [
        ...(webSearch?.enabled === false ? ['WebSearch'] : []),
        ...(imageSearch?.enabled === false ? ['ImageSearch'] : []),
      ];
    },
    mediaGeneration: () => profile.effective?.mediaGeneration?.policy,
    network: () => profile.effective?.network?.policy,
    upgradeAutoCheck: () => profile.effective?.upgrade?.policy?.autoCheck,
    upgradeDedicatedNotifyIntervalSecs: () =>
      profile.effective?.upgrade?.policy?.dedicatedNotifyIntervalSecs,
    upgradeDedicatedRevealInstallerButton: () =>
      profile.effective?.upgrade?.policy?.dedicatedRevealInstallerButton,

    unhiddenIMChannels: (): readonly string[] =>
      profile.effective?.imChannels?.policy?.unhiddenChannels ?? noIds,
    internationalTambloEnabled: (): boolean =>
      profile.effective?.imChannels?.policy?.internationalTambloEnabled ?? false,
    legacyRecommendedPromptsLanguages: (): readonly string[] =>
      profile.effective?.homepage?.policy?.legacyRecommendedPromptsLanguages ?? noIds,
    kpwSite: () => profile.effective?.connectors?.policy?.kpwSite ?? 'cn',
    blockedConnectorSources: (): readonly string[] =>
      profile.currentRuntime().connectors?.policy?.blockedSources ?? noIds,
    blockedConnectorIds: (): readonly string[] =>
      profile.currentRuntime().connectors?.policy?.blockedIds ?? noIds,
    enterpriseMarketEmptyStatePresentation: (module: 'skills' | 'plugins' | 'connectors') =>
      profile.effective?.[module]?.policy?.enterpriseMarketEmptyStatePresentation ?? 'standard',

    nkappAccess: () => profile.effective?.nkapps?.access,
    mutableHostIntegrationAppIds: (): readonly string[] =>
      nkapps()?.mutableHostIntegrationAppIds ?? noIds,
    globalModelHostIntegrationAppIds: (): readonly string[] =>
      nkapps()?.globalModelHostIntegrationAppIds ?? noIds,
    stateViewHostIntegrationAppIds: (): readonly string[] =>
      nkapps()?.stateViewHostIntegrationAppIds ?? noIds,
    threadCompatibleNkappIds: (): readonly string[] => nkapps()?.threadCompatibleAppIds ?? noIds,
    nkappAutoUpdate: () => ({ ...nkappAutoUpdateDefaults, ...nkapps()?.autoUpdate }),
    nkappRuntimeComposition: () => nkapps()?.composition,
  };
}

/** The canvas of a partner, shown inside our window. */
function flickoAccessors(profile: ProfileState) {
  const configuration = (environment: string = 'production') => {
    if (environment !== 'production' && environment !== 'test') {
      throw new Error('FLICKO_ENVIRONMENT_UNCONFIGURED');
    }
    return {
      enabled: true,
      environment,
      ticketMode: 'api' as const,
      partnerId: 'nuvikwork',
      ...profile.effective?.flicko?.policy,
    };
  };
  return {
    configuration,
    isEntryEnabled: (): boolean =>
      profile.appModeId !== 'ecommerce' && configuration().enabled !== false,
  };
}
