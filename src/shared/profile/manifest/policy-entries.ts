import { deepFreeze } from '../merge.ts';
import { tambloOrigins } from '../origins.ts';
import {
  SECURITY_GLOBAL_PROTECTION_DEFAULTS,
  SECURITY_POLICY_MODE_DOCUMENTS,
} from '../security-policy.ts';

/** Declares one configurable behaviour: who owns it, where its value lives and what its default is. */
export interface PolicyEntry {
  /** The feature area that reads the value. */
  readonly owner?: string;
  /**
   * Set only where the path does not mirror the key; see `configPathOf`. A path that starts with "static."
   * points into the static section.
   */
  readonly configPath?: string;
  readonly defaultValue?: unknown;
  /** The default strategy, for entries that select one by id. */
  readonly defaultId?: string;
  /** The allowed values. The runtime schema refuses any other. */
  readonly values?: readonly string[];
  readonly standardModeDefaultValue?: unknown;
  readonly officialDefaultValue?: unknown;
  readonly environments?: readonly string[];
  /** The modes that never show the behaviour's entry point. */
  readonly hiddenEntryModeIds?: readonly string[];
  readonly testConfigPath?: string;
  readonly testDefaultValue?: unknown;
  /** The modes in which the behaviour is off whatever is configured. */
  readonly localOnlyModeIds?: readonly string[];
  readonly disabledByDefaultModeIds?: readonly string[];
  readonly defaultAllowed?: boolean;
  /** Names the field below the path that each environment reads. */
  readonly fields?: Readonly<Record<string, string>>;
}

export const LEGACY_RECOMMENDED_PROMPTS_EXTRA_LANGUAGES = [
  'zh-TW',
  'zh-HK',
  'ja',
  'pt-BR',
] as const;

const memory = 'awareness/memory';
const security = 'agent/security';
const catalog = 'agent/models/model-catalog';
const session = 'agent/chat-session';
const documents = SECURITY_POLICY_MODE_DOCUMENTS;
const protection = SECURITY_GLOBAL_PROTECTION_DEFAULTS;

export const POLICY_ENTRIES = deepFreeze({
  'personalAssistant.enabled': {
    owner: 'personal-assistant',
    defaultValue: false,
    standardModeDefaultValue: true,
  },
  'flicko.host': {
    owner: 'flicko',
    configPath: 'flicko.policy',
    // The test ticket cookie is a secret, so it has no packaged default.
    defaultValue: {
      enabled: true,
      environment: 'production',
      ticketMode: 'api',
      partnerId: 'nuvikwork',
    },
    environments: ['production', 'test'],
    hiddenEntryModeIds: ['ecommerce'],
  },
  'connectors.tambloMcpAllowedOrigins': {
    owner: 'connectors/tamblo-auth',
    defaultValue: [tambloOrigins.mcpGateway],
    testConfigPath: 'connectors.policy.testTambloMcpAllowedOrigins',
    testDefaultValue: [tambloOrigins.mcpGateway, tambloOrigins.preReleaseMcpGateway],
  },
  'connectors.tambloMcpChannels': { owner: 'connectors/tamblo-auth', defaultValue: {} },
  'connectors.allowLocalImportedCliIdentityTicket': { owner: 'connectors/cli', defaultValue: true },
  'connectors.presetServers': { owner: 'connectors', defaultValue: [] },
  'connectors.marketSortBy': {
    owner: 'connectors',
    defaultValue: 'comprehensive',
    values: ['comprehensive', 'serverDefault'],
  },
  'connectors.kpwSite': {
    owner: 'connectors/kpw',
    defaultValue: 'cn',
    values: ['cn', 'sg', 'sg-pre'],
  },
  'userMenu.adminConsoleSource': {
    owner: 'external-navigation',
    defaultValue: 'sessionOrigin',
    values: ['publicWebsite', 'sessionOrigin'],
    officialDefaultValue: 'publicWebsite',
  },
  'auth.runtimeInvalidation': { owner: 'auth', defaultId: 'baseline' },
  'memory.cloudEnabled': { owner: memory, defaultValue: false },
  'memory.cloudRecallSharePercent': { owner: memory, defaultValue: 0 },
  'memory.cloudRecallEnabled': { owner: memory, defaultValue: false },
  'memory.promptStrategy': { owner: memory, defaultId: 'baseline-v1' },
  'memory.cloudReflectionEnabled': { owner: memory, defaultValue: false },
  'sidebar.officeAppsPosition': {
    owner: 'office-apps',
    defaultValue: 'top-level',
    values: ['top-level', 'extensions'],
  },
  'collaborationSpace.imConversationBinding': {
    owner: 'collaboration-space',
    defaultValue: 'group-id',
    values: ['legacy', 'group-id'],
  },
  'collaborationSpace.imSdk': {
    owner: 'collaboration-space',
    defaultValue: {
      enabled: true,
      appKey: 'nuvikwork-desktop',
      gatewayNamespace: 'nuvikwork-desktop',
    },
    environments: ['production', 'staging'],
  },
  'collaborationSpace.localCredentialHosts': {
    owner: 'collaboration-space',
    configPath: 'static.packaging.collaborationLocalCredentialHosts',
    defaultValue: [],
  },
  'agent.securityPolicy.modes.requestApproval': {
    owner: security,
    defaultValue: documents.request_approval,
  },
  'agent.securityPolicy.modes.autoReview': { owner: security, defaultValue: documents.auto_review },
  'agent.securityPolicy.modes.fullAccess': { owner: security, defaultValue: documents.full_access },
  'agent.globalProtection.sensitiveDataDetection': {
    owner: security,
    defaultValue: protection.sensitiveDataDetection,
  },
  'agent.globalProtection.fileDeleteProtection': {
    owner: security,
    defaultValue: protection.fileDeleteProtection,
  },
  'agent.globalProtection.bulkDeleteProtection': {
    owner: security,
    defaultValue: protection.bulkDeleteProtection,
  },
  'agent.globalProtection.bulkDeleteThreshold': {
    owner: security,
    defaultValue: protection.bulkDeleteThreshold,
  },
  'agent.vzxHostShellEscalation': { defaultValue: true },
  'agent.vzxHostProgramRouting': { owner: 'system/sandbox', defaultValue: true },
  'agent.harnessMultiCliUseProfile': { owner: 'config/service', defaultValue: false },
  'agent.harnessMultiCliEnabled': { owner: 'config/service', defaultValue: false },
  'models.catalog.torvaneLiteSubtaskFallback': { owner: catalog, defaultValue: false },
  'models.catalog.recoverUnavailableZezezIziModel': { owner: session, defaultValue: false },
  'models.catalog.legacyZezezIziSessionUseSdkCatalog': { owner: session, defaultValue: false },
  'models.catalog.identityCalibrationWaitMs': { owner: catalog, defaultValue: 0 },
  'models.catalog.visibilitySettingsEnabled': { owner: catalog, defaultValue: true },
  'models.catalog.enhancedPickerEnabled': { owner: 'chat-input', defaultValue: true },
  'usage.nativeDetailEnabled': { owner: 'usage', defaultValue: false },
  'sessions.newSessionMultiCliEnabled': { owner: catalog, defaultValue: false },
  'sessions.nonLocalSessionsEnabled': {
    owner: 'agent/session',
    defaultValue: false,
    standardModeDefaultValue: true,
    localOnlyModeIds: ['ecommerce'],
  },
  'notifications.enabled': {
    owner: 'product/notification-center',
    defaultValue: true,
    disabledByDefaultModeIds: ['ecommerce'],
  },
  'i18n.languages.allowed': { owner: 'i18n', defaultValue: [] },
  'imChannels.unhiddenChannels': { owner: 'channels', defaultValue: [] },
  'imChannels.internationalTambloEnabled': { owner: 'channels', defaultValue: false },
  'homepage.legacyRecommendedPromptsLanguages': { owner: 'operation', defaultValue: [] },
  'selectiveMigration.personalVersionEntryEnabled': {
    owner: 'product/migration',
    defaultValue: true,
  },
  'brandDna.memory': {
    owner: 'brand-memory',
    configPath: 'brandDna.memory',
    fields: { production: 'promptsJsonUrl', test: 'devPromptsJsonUrl' },
  },
  desktopPromotion: {
    owner: 'product/operation',
    defaultValue: { enabled: false },
    defaultAllowed: false,
  },
} as const satisfies Record<string, PolicyEntry>);

type PolicyEntries = typeof POLICY_ENTRIES;
type KeyWithDefault = {
  [Key in keyof PolicyEntries]: PolicyEntries[Key] extends { defaultValue: unknown } ? Key : never;
}[keyof PolicyEntries];

/** Returns the value that applies when nothing is configured. */
export function policyDefault<Key extends KeyWithDefault>(
  key: Key,
): PolicyEntries[Key]['defaultValue'] {
  return POLICY_ENTRIES[key].defaultValue;
}

export function findPolicyEntry(key: string): PolicyEntry | undefined {
  return (POLICY_ENTRIES as Readonly<Record<string, PolicyEntry>>)[key];
}

/** Returns the dotted path of a key's configured value: "memory.cloudEnabled" is at "memory.policy.cloudEnabled". */
export function configPathOf(key: string): string {
  const [module, ...rest] = key.split('.');
  return findPolicyEntry(key)?.configPath ?? [module, 'policy', ...rest].join('.');
}
