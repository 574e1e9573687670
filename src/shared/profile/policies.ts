import { isRecord } from '../json.ts';
import type { ProfileRuntime } from './runtime-schema.ts';
import { DEFAULT_MODE_ID } from './runtime-modes.ts';

/**
 * The value of every switch when nothing is configured. A key names its place: the module, then the rest
 * below the module's `policy`.
 */
const flagDefaults = {
  'memory.cloudEnabled': false,
  'memory.cloudReflectionEnabled': false,
  'memory.cloudRecallEnabled': false,
  'agent.vzxStrictReadControl': false,
  'agent.vzxHostShellEscalation': true,
  'agent.vzxHostProgramRouting': true,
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
  'sessions.newSessionMultiCliEnabled': false,
  'sessions.nonLocalSessionsEnabled': false,
  'personalAssistant.enabled': true,
  'notifications.enabled': true,
  'models.catalog.hideBuiltin': false,
  'models.catalog.showZeroPriceFactor': false,
  'models.catalog.hidePriceFactor': false,
  'models.catalog.showByokInSettings': false,
  'models.catalog.clearOnSuccessfulEmptyList': false,
  'models.catalog.requireAuthenticatedLiveRefresh': false,
  'models.catalog.settingsEnabled': false,
  'models.catalog.visibilitySettingsEnabled': true,
  'models.catalog.enhancedPickerEnabled': true,
  'models.catalog.preserveOnEquivalentRefresh': false,
  'models.catalog.recoverUnavailableZezezIziModel': false,
  'models.catalog.legacyZezezIziSessionUseSdkCatalog': false,
  'models.catalog.torvaneLiteSubtaskFallback': false,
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
  'connectors.mcpAnalysisConnectorIds': noId,
  'connectors.httpAnalysisConnectorIds': noId,
  'imChannels.allowed': everyId,
  'models.providers.allowed': everyId,
  'models.catalog.allowIds': everyId,
  'models.byok.allowedEndpoints': everyId,
  'auth.methods.allowed': everyId,
  'i18n.languages.allowed': noId,
};

/** Keeps to this device and stays quiet. */
const localOnlyModeId = 'ecommerce';

export type FlagPolicyKey = keyof typeof flagDefaults;
export type ListPolicyKey = keyof typeof listDefaults;

export const flagPolicyKeys = Object.keys(flagDefaults) as FlagPolicyKey[];
export const listPolicyKeys = Object.keys(listDefaults) as ListPolicyKey[];

export function resolveFlagPolicy(
  runtime: ProfileRuntime,
  key: FlagPolicyKey,
  modeId: string | undefined,
): boolean {
  const fallback = flagDefaults[key];
  if (fallback === undefined) throw unknownKey(key);
  const configured = configuredValue(runtime, key) as boolean | undefined;
  if (key === 'personalAssistant.enabled') {
    return modeId === DEFAULT_MODE_ID && (configured ?? fallback);
  }
  if (key === 'sessions.nonLocalSessionsEnabled') {
    // Nothing from outside may open cloud or remote sessions in a mode that is local.
    if (!modeId || modeId === localOnlyModeId) return false;
    return configured ?? modeId === DEFAULT_MODE_ID;
  }
  if (key === 'notifications.enabled') return configured ?? modeId !== localOnlyModeId;
  return configured ?? fallback;
}

/** A configured list counts as it is, an empty one too. */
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
  const [module, ...rest] = key.split('.');
  return [module!, 'policy', ...rest].reduce<unknown>(
    (value, name) => (isRecord(value) ? value[name] : undefined),
    runtime,
  );
}

function unknownKey(key: string): Error {
  return new Error(`未处理的 policy key：${key}`);
}
