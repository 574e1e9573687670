import { FELTO_DESKTOP_LOGIN_DEFAULTS, SEARCH_TOOLS } from '../manifest/feature-defaults.ts';
import { NKAPP_RUNTIME_CONFIG } from '../manifest/nkapp-runtime.ts';
import { POLICY_ENTRIES, policyDefault } from '../manifest/policy-entries.ts';
import { deepFreeze, mergeRuntime } from '../merge.ts';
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
    // These two may be called before bootstrap, when they return false.
    flagWhenReady: (key: FlagPolicyKey): boolean => profile.isReady && flag(key),
    allowsWhenReady: (key: ListPolicyKey, id: string): boolean =>
      profile.isReady && allows(key, id),

    flicko: flickoAccessors(profile),
    /** Returns the origin of the remote material library, which only the e-commerce edition has. */
    materialLibraryOrigin: (): string | undefined =>
      profile.appModeId === 'ecommerce'
        ? profile.effective?.materialLibrary?.policy?.origin
        : undefined,
    collaborationSpace: {
      localCredentialHosts: (): readonly string[] =>
        profile.packaged?.static.packaging.collaborationLocalCredentialHosts ??
        policyDefault('collaborationSpace.localCredentialHosts'),
      imConversationBinding: () =>
        profile.effective?.collaborationSpace?.policy?.imConversationBinding ??
        policyDefault('collaborationSpace.imConversationBinding'),
      imSdkConfiguration: () =>
        deepFreeze(
          mergeRuntime(
            policyDefault('collaborationSpace.imSdk'),
            profile.effective?.collaborationSpace?.policy?.imSdk,
          ),
        ),
    },
    /**
     * Returns the low-code platform's sign-in origin: the profile's, else the caller's default for its
     * environment.
     */
    feltoDesktopLogin: (defaultOrigin: string = FELTO_DESKTOP_LOGIN_DEFAULTS.origin) => ({
      origin: profile.effective?.connectors?.policy?.feltoDesktopLogin?.origin ?? defaultOrigin,
    }),

    /** Returns the settings whose change invalidates the model catalogue. */
    modelCatalogRefreshConfiguration: () => ({
      models: profile.effective?.models,
      modelGateway: profile.effective?.agent?.modelGateway,
      modelGatewayRoute: profile.effective?.agent?.policy?.modelGatewayRoute,
      runtimeServices: profile.effective?.agent?.policy?.runtimeServices,
      authSources: profile.effective?.auth?.sources,
    }),
    cronAdmissionSourceStrategyId: (): string | undefined =>
      profile.effective?.cron?.policy?.admissionSourceStrategyId,
    modelCatalogIdentityCalibrationWaitMs: (): number =>
      profile.effective?.models?.policy?.catalog?.identityCalibrationWaitMs ??
      policyDefault('models.catalog.identityCalibrationWaitMs'),

    recruitmentWorkbenchId: (): string | undefined =>
      profile.effective?.tracking?.policy?.recruitmentWorkbenchId || undefined,
    hiddenQuickPromptCategories: (): readonly string[] =>
      profile.currentRuntime().homepage?.policy?.quickPrompts?.hideCategories ?? noIds,
    disallowedSearchTools(): string[] {
      const { webSearch, imageSearch } = profile.effective?.search?.policy ?? {};
      return [
        ...(webSearch?.enabled === false ? [SEARCH_TOOLS.webSearch] : []),
        ...(imageSearch?.enabled === false ? [SEARCH_TOOLS.imageSearch] : []),
      ];
    },
    mediaGenerationGateway: () =>
      profile.effective?.agent?.policy?.mediaGenerationGateway ?? 'maas-v1',
    mediaGeneration: () => profile.effective?.mediaGeneration?.policy,
    /** Returns the model that each kind of media is pinned to, if any. */
    mediaGenerationModels: () => profile.effective?.agent?.policy?.mediaGenerationModels,
    network: () => profile.effective?.network?.policy,
    upgradeAutoCheck: () => profile.effective?.upgrade?.policy?.autoCheck,
    upgradeDedicatedNotifyIntervalSecs: () =>
      profile.effective?.upgrade?.policy?.dedicatedNotifyIntervalSecs,
    upgradeDedicatedRevealInstallerButton: () =>
      profile.effective?.upgrade?.policy?.dedicatedRevealInstallerButton,

    unhiddenIMChannels: (): readonly string[] =>
      profile.effective?.imChannels?.policy?.unhiddenChannels ??
      policyDefault('imChannels.unhiddenChannels'),
    internationalTambloEnabled: (): boolean =>
      profile.effective?.imChannels?.policy?.internationalTambloEnabled ??
      policyDefault('imChannels.internationalTambloEnabled'),
    legacyRecommendedPromptsLanguages: (): readonly string[] =>
      profile.effective?.homepage?.policy?.legacyRecommendedPromptsLanguages ??
      policyDefault('homepage.legacyRecommendedPromptsLanguages'),
    kpwSite: () =>
      profile.effective?.connectors?.policy?.kpwSite ?? policyDefault('connectors.kpwSite'),
    blockedConnectorSources: (): readonly string[] =>
      profile.currentRuntime().connectors?.policy?.blockedSources ?? noIds,
    blockedConnectorIds: (): readonly string[] =>
      profile.currentRuntime().connectors?.policy?.blockedIds ?? noIds,
    enterpriseMarketEmptyStatePresentation: (module: 'skills' | 'plugins' | 'connectors') =>
      profile.effective?.[module]?.policy?.enterpriseMarketEmptyStatePresentation ?? 'standard',

    nkappAccess: () => profile.effective?.nkapps?.access,
    mutableHostIntegrationAppIds: (): readonly string[] =>
      nkapps()?.mutableHostIntegrationAppIds ?? NKAPP_RUNTIME_CONFIG.mutableHostIntegrationAppIds,
    globalModelHostIntegrationAppIds: (): readonly string[] =>
      nkapps()?.globalModelHostIntegrationAppIds ??
      NKAPP_RUNTIME_CONFIG.globalModelHostIntegrationAppIds,
    stateViewHostIntegrationAppIds: (): readonly string[] =>
      nkapps()?.stateViewHostIntegrationAppIds ?? noIds,
    threadCompatibleNkappIds: (): readonly string[] => nkapps()?.threadCompatibleAppIds ?? noIds,
    nkappAutoUpdate: () => ({ ...NKAPP_RUNTIME_CONFIG.autoUpdate, ...nkapps()?.autoUpdate }),
    nkappRuntimeComposition: () => nkapps()?.composition,
  };
}

/** Builds the accessors of the partner canvas that is embedded in the window. */
function flickoAccessors(profile: ProfileState) {
  const { defaultValue, environments, hiddenEntryModeIds } = POLICY_ENTRIES['flicko.host'];
  const configuration = (wanted: string = defaultValue.environment) => {
    const environment = environments.find((name) => name === wanted);
    if (!environment) throw new Error('FLICKO_ENVIRONMENT_UNCONFIGURED');
    return { ...defaultValue, environment, ...profile.effective?.flicko?.policy };
  };
  return {
    configuration,
    isEntryEnabled: (): boolean =>
      !hiddenEntryModeIds.some((id) => id === profile.appModeId) &&
      configuration().enabled !== false,
  };
}
