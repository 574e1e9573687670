import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { isRecord } from '#shared/json.ts';
import { defineGate } from './gate.ts';
import {
  absentOrTrue,
  enabledObject,
  enabledObjectOrNull,
  exactlyTrue,
  parseEnabled,
  parseIfText,
} from './value-rules.ts';

const log = createCategoryLogger('FeatureGates');

/** The namespace of operational content, such as campaigns. */
export const OPERATION_NAMESPACE = 'operation';

const ARTIFACT_SPACE_FEATURE_KEY = 'artifact-space.enabled';
const CAN_PURCHASE_RESOURCE_PACKAGE_KEY = 'resource-package.purchase.enabled';
const CREATION_STUDIO_ENTRY_FEATURE_KEY = 'creation-studio.entry.enabled';
const CREDIT_WARNING_FEATURE_KEY = 'credit-warning.enabled';
const FEATURE_ANNOUNCEMENT_DISABLED_KEY = 'feature-announcement.disabled';
const FLICKO_FEATURE_KEY = 'flicko.workspace';
const LOADING_GAME_FEATURE_KEY = 'loading-game';
const MCP_TOOL_REGISTRY_DEDUP_FEATURE_KEY = 'mcp.tool-registry-dedup.enabled';
const PLUGIN_CLI_MIGRATION_FEATURE_KEY = 'plugin.cli-migration';
const TELECOM_PARTNER_BENEFIT_FEATURE_KEY = 'telecom-partner.benefit';
const VOICE_NATIVE_CAPTURE_FEATURE_KEY = 'voice.native-capture.enabled';

const off = { defaultValue: false, rule: exactlyTrue };
const offObject = { defaultValue: false, rule: enabledObject };

// Entries and views

export const artifactSpaceGate = defineGate({
  key: ARTIFACT_SPACE_FEATURE_KEY,
  defaultValue: true,
  rule: absentOrTrue,
});
export const creationStudioEntryGate = defineGate({
  ...off,
  key: CREATION_STUDIO_ENTRY_FEATURE_KEY,
});
export const loadingGameGate = defineGate({ ...offObject, key: LOADING_GAME_FEATURE_KEY });
export const flickoGate = defineGate({ ...offObject, key: FLICKO_FEATURE_KEY });

export const workbenchTabContextMenuGate = defineGate({
  ...off,
  key: 'workbench.tab-context-menu.enabled',
  listenerFailureMessage: 'Workbench tab context menu gate broadcast failed',
});
export const proactiveWorkGate = defineGate({ ...offObject, key: 'proactive-work' });
export const isProactiveWorkEnabled = proactiveWorkGate.get;

export const pageMentionGate = defineGate({
  key: 'page-mention',
  defaultValue: true,
  rule: enabledObjectOrNull,
});

export const debugTabGate = defineGate({
  ...offObject,
  key: 'debug-tab',
  changeMessage: 'Debug tab feature gate updated',
});

/** Null until the service has answered. Pages show the announcement only if it is false. */
export const featureAnnouncementDisabledGate = defineGate<boolean | null>({
  key: FEATURE_ANNOUNCEMENT_DISABLED_KEY,
  defaultValue: null,
  whenAbsent: false,
  rule: exactlyTrue,
});
export const getFeatureAnnouncementDisabled = featureAnnouncementDisabledGate.get;

// Credits and growth

export const resourcePackagePurchaseGate = defineGate({
  ...off,
  key: CAN_PURCHASE_RESOURCE_PACKAGE_KEY,
  requireConfirmedInitialResponse: false,
  changeMessage: 'Resource package purchase feature gate updated',
});

export const creditWarningGate = defineGate({
  ...off,
  key: CREDIT_WARNING_FEATURE_KEY,
  requireConfirmedInitialResponse: false,
  changeMessage: 'Credit warning feature gate updated',
  listenerFailureMessage: 'Credit warning gate observer failed (non-fatal)',
});
export const isCreditWarningEnabled = creditWarningGate.get;

export const referralEntryGate = defineGate({
  ...off,
  key: 'nuvikwork.referral.entry.enabled',
  listenerFailureMessage: 'Referral entry gate broadcast failed',
});
export const isReferralEntryEnabled = referralEntryGate.get;

export const taskCenterEntryGate = defineGate({
  ...off,
  key: 'nuvikwork.task-center.entry.enabled',
  requireTrustedIdentity: true,
});
export const isTaskCenterEntryEnabled = taskCenterEntryGate.get;

export const telecomPartnerBenefitGate = defineGate({
  key: TELECOM_PARTNER_BENEFIT_FEATURE_KEY,
  defaultValue: false,
  rule: parseEnabled,
  changeMessage: 'Telecom partner benefit gate updated',
});
interface MobileAppDownloadPolicy {
  enabled: boolean;
  campaignId: string | null;
}

const noMobileAppDownload: MobileAppDownloadPolicy = { enabled: false, campaignId: null };

function parseMobileAppDownloadPolicy(value: unknown): MobileAppDownloadPolicy {
  const campaign = z.object({ enabled: z.boolean(), campaignId: z.string().min(1) });
  const rule = z.object({ enabled: z.boolean(), campaign: campaign.optional() });
  const guide = rule.safeParse(parseIfText(value)).data;
  if (!guide?.enabled) return noMobileAppDownload;
  return { enabled: true, campaignId: guide.campaign?.enabled ? guide.campaign.campaignId : null };
}

export const mobileAppDownloadGate = defineGate({
  namespace: OPERATION_NAMESPACE,
  key: 'component:MobileAppDownload',
  defaultValue: noMobileAppDownload,
  rule: parseMobileAppDownloadPolicy,
  remoteOnly: true,
  resetOnFetchError: true,
});
export const getMobileAppDownloadPolicy = mobileAppDownloadGate.get;

// Capabilities

/** Lets the user connect models with their own key. The service may store it as a number, where 0 forbids it. */
export const allowByokGate = defineGate({
  key: 'allowBYOK',
  defaultValue: true,
  rule: (value) => (typeof value === 'number' ? value > 0 : absentOrTrue(value)),
  remoteOnly: true,
  requireConfirmedInitialResponse: false,
});

export const mcpToolRegistryDedupGate = defineGate({
  ...off,
  key: MCP_TOOL_REGISTRY_DEDUP_FEATURE_KEY,
  remoteOnly: true,
  resetOnFetchError: true,
});
export const isMcpToolRegistryDedupEnabled = mcpToolRegistryDedupGate.get;

export const voiceNativeCaptureGate = defineGate({
  ...off,
  key: VOICE_NATIVE_CAPTURE_FEATURE_KEY,
  remoteOnly: true,
});

export const pluginCliMigrationGate = defineGate({
  key: PLUGIN_CLI_MIGRATION_FEATURE_KEY,
  defaultValue: false,
  rule: parseEnabled,
  remoteOnly: true,
  dispatchDeletedAsNull: false,
  requireConfirmedInitialResponse: false,
  changeMessage: 'Plugin CLI migration feature gate updated',
});

/** Calls the listener each time the migration is switched on. */
export function onPluginCliMigrationEnabled(listener: () => Promise<void>): Dispose {
  return pluginCliMigrationGate.onChange((isEnabled) => {
    if (!isEnabled) return;
    listener().catch((error: unknown) => {
      log.warn('Plugin CLI migration enabled listener failed', { error: errorMessage(error) });
    });
  });
}

function parseHalvoMigration(value: unknown): boolean {
  const disable = (problem: string, found?: unknown): false => {
    log.warn(`Halvo migration source gate ${problem}, treating as disabled`, {
      type: typeof found,
    });
    return false;
  };
  const parsed = parseIfText(value);
  if (parsed === undefined) return disable('payload is not valid JSON', value);
  if (typeof parsed === 'boolean') return parsed;
  if (!isRecord(parsed)) return disable('payload is not a valid object', parsed);
  const { enabled } = parsed;
  return typeof enabled === 'boolean' ? enabled : disable('enabled field is not boolean', enabled);
}

export const halvoMigrationGate = defineGate({
  key: 'migration-source.halvo',
  defaultValue: false,
  rule: parseHalvoMigration,
});
