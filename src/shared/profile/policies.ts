import { isRecord } from '../json.ts';
import { CONNECTOR_ANALYSIS_DEFAULTS } from './manifest/feature-defaults.ts';
import { configPathOf, findPolicyEntry, policyDefault } from './manifest/policy-entries.ts';
import type { ProfileRuntime } from './runtime-schema.ts';
import { DEFAULT_MODE_ID } from './runtime-modes.ts';

/** The default of every switch. `configPathOf` maps a key to its place in the runtime section. */
const flagDefaults = {
  'memory.cloudEnabled': policyDefault('memory.cloudEnabled'),
  'memory.cloudReflectionEnabled': policyDefault('memory.cloudReflectionEnabled'),
  'memory.cloudRecallEnabled': policyDefault('memory.cloudRecallEnabled'),
  'agent.vzxStrictReadControl': false,
  'agent.vzxHostShellEscalation': policyDefault('agent.vzxHostShellEscalation'),
  'agent.vzxHostProgramRouting': policyDefault('agent.vzxHostProgramRouting'),
  'agent.messageSteeringEnabled': false,
  'agent.hookContextHeadersEnabled': false,
  'agent.queueOriginalFileNames': false,
  'agent.apiErrorDetailsEnabled': false,
  'agent.crashAutoReportEnabled': false,
  'artifacts.pruneMissingOnOpen': false,
  'artifacts.requireWriteToolSuccess': false,
  'auth.premiumUseDefaultClientId': false,
  'auth.premiumDirectLogin': false,
  'auth.dnsFallbackForConfiguredOrigin': false,
  'connectors.ms365LoopbackRedirect': false,
  'connectors.forceAllowPersonalUpload': false,
  'connectors.ms365WorkerProxy': false,
  'connectors.stdioConnectRetryEnabled': false,
  'plugins.forceAllowPersonalUpload': false,
  'userProfile.useAccountPlanLabel': false,
  'cron.scopeJobsToProject': false,
  'imChannels.mediaAsFinalArtifact': false,
  'imChannels.presentFilesToChannel': false,
  'sessions.newSessionMultiCliEnabled': policyDefault('sessions.newSessionMultiCliEnabled'),
  'sessions.nonLocalSessionsEnabled': policyDefault('sessions.nonLocalSessionsEnabled'),
  'personalAssistant.enabled': policyDefault('personalAssistant.enabled'),
  'notifications.enabled': policyDefault('notifications.enabled'),
  'models.catalog.hideBuiltin': false,
  'models.catalog.showZeroPriceFactor': false,
  'models.catalog.hidePriceFactor': false,
  'models.catalog.showByokInSettings': false,
  'models.catalog.clearOnSuccessfulEmptyList': false,
  'models.catalog.requireAuthenticatedLiveRefresh': false,
  'models.catalog.settingsEnabled': false,
  'models.catalog.visibilitySettingsEnabled': policyDefault(
    'models.catalog.visibilitySettingsEnabled',
  ),
  'models.catalog.enhancedPickerEnabled': policyDefault('models.catalog.enhancedPickerEnabled'),
  'models.catalog.preserveOnEquivalentRefresh': false,
  'models.catalog.recoverUnavailableZezezIziModel': policyDefault(
    'models.catalog.recoverUnavailableZezezIziModel',
  ),
  'models.catalog.legacyZezezIziSessionUseSdkCatalog': policyDefault(
    'models.catalog.legacyZezezIziSessionUseSdkCatalog',
  ),
  'models.catalog.torvaneLiteSubtaskFallback': policyDefault(
    'models.catalog.torvaneLiteSubtaskFallback',
  ),
  'models.byok.forceAllowCustomModels': false,
  'i18n.zhTWEnabled': false,
  'skills.showEnterpriseMediaGenerationSkill': false,
  'skills.preserveListOnProfileRefresh': false,
  'skills.removeBuiltinFindSkills': false,
  'marketplace.enterpriseMarketTabFirst': false,
  'privacy.disableImageRemoteUpload': false,
  'system.provisionWindowsGitBash': false,
  'system.preserveSessionOnUpdateRestart': false,
  'embeddedApps.trustedNativeEnabled': false,
};

const everyId: readonly string[] = Object.freeze(['*']);
const noId: readonly string[] = Object.freeze([]);

const listDefaults = {
  'skills.builtinExcludedIds': noId,
  'connectors.mcpAnalysisConnectorIds': CONNECTOR_ANALYSIS_DEFAULTS.mcpAnalysisConnectorIds,
  'connectors.httpAnalysisConnectorIds': CONNECTOR_ANALYSIS_DEFAULTS.httpAnalysisConnectorIds,
  'imChannels.allowed': everyId,
  'models.providers.allowed': everyId,
  'models.catalog.allowIds': everyId,
  'models.byok.allowedEndpoints': everyId,
  'auth.methods.allowed': everyId,
  'i18n.languages.allowed': policyDefault('i18n.languages.allowed'),
};

export type FlagPolicyKey = keyof typeof flagDefaults;
export type ListPolicyKey = keyof typeof listDefaults;

export const flagPolicyKeys = Object.keys(flagDefaults) as FlagPolicyKey[];
export const listPolicyKeys = Object.keys(listDefaults) as ListPolicyKey[];

export function resolveFlagPolicy(
  runtime: ProfileRuntime,
  key: FlagPolicyKey,
  modeId: string | undefined,
): boolean {
  if (flagDefaults[key] === undefined) throw unknownKey(key);
  const configured = configuredValue(runtime, key) as boolean | undefined;
  if (key === 'sessions.nonLocalSessionsEnabled')
    return resolveNonLocalSessionsEnabled(modeId, configured);
  if (key === 'personalAssistant.enabled' && modeId !== DEFAULT_MODE_ID) return false;
  return configured ?? defaultInMode(key, modeId);
}

/** No configuration can open cloud or remote sessions in a local-only mode. */
function resolveNonLocalSessionsEnabled(
  modeId: string | undefined,
  configured: boolean | undefined,
): boolean {
  const key = 'sessions.nonLocalSessionsEnabled';
  if (!modeId || findPolicyEntry(key)?.localOnlyModeIds?.includes(modeId)) return false;
  return configured ?? defaultInMode(key, modeId);
}

function defaultInMode(key: FlagPolicyKey, modeId = ''): boolean {
  const { standardModeDefaultValue, disabledByDefaultModeIds } = findPolicyEntry(key) ?? {};
  if (disabledByDefaultModeIds?.includes(modeId)) return false;
  if (modeId === DEFAULT_MODE_ID && typeof standardModeDefaultValue === 'boolean') {
    return standardModeDefaultValue;
  }
  return flagDefaults[key];
}

/** Returns the configured list, even an empty one, else the default. */
export function resolveListPolicy(runtime: ProfileRuntime, key: ListPolicyKey): readonly string[] {
  const fallback = listDefaults[key];
  if (!fallback) throw unknownKey(key);
  return (configuredValue(runtime, key) as readonly string[] | undefined) ?? fallback;
}

export function isOpenPolicyList(list: readonly string[]): boolean {
  return list.includes('*');
}

export function isPolicyListAllowed(list: readonly string[], id: string): boolean {
  return isOpenPolicyList(list) || list.includes(id);
}

function configuredValue(runtime: ProfileRuntime, key: string): unknown {
  return configPathOf(key)
    .split('.')
    .reduce<unknown>((value, name) => (isRecord(value) ? value[name] : undefined), runtime);
}

function unknownKey(key: string): Error {
  return new Error(`未处理的 policy key：${key}`);
}
