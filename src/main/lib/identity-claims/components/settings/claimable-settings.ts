import { projectSettingPrefix } from '#main/lib/data/db/metadata-write.ts';
import {
  identityPreferenceKey,
  identitySettingKey,
  REMOTE_IDENTITY_SETTINGS_PREFIX,
} from '#main/lib/data/settings/setting-keys.ts';
import { awarenessSettingKey } from '#main/lib/memory/awareness-settings.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';

/** Each account receives the part of these that concerns its own tasks. */
export const sidebarOrders = ['sidebarProjectOrder', 'sidebarTaskLayout'] as const;

type ResolveKey = (identityKey: string, key: string) => string;

const families: readonly [keys: readonly string[], resolve: ResolveKey][] = [
  // What concerns the computer, such as its language, has one value for everybody.
  [
    [
      'applicationLanguage',
      'closeWindowAction',
      'desktopNotificationsEnabled',
      'language',
      'preventSleepEnabled',
      'projectlessTaskFolder',
      'promptSuggestionsEnabled',
      'proxy',
      'quickPickDoubleTapModifier',
      'quickPickDoubleTapThreshold',
      'quickPickShortcut',
      'quickPickShortcutEnabled',
    ],
    (_identityKey, key) => key,
  ],
  [
    [
      'modelLevel',
      'pagesAutoPublish.enabled',
      'questionAutoSelect',
      'thinkingLevel',
      'usageReports',
      'voiceInput',
      'voiceInputHistoryRetention',
      'voiceInputHotwordsEnabled',
      'voiceInputLearningEnabled',
      'voiceInputMemoryEnabled',
      'voiceInputPolishEnabled',
    ],
    identityPreferenceKey,
  ],
  [
    [
      'awarenessMemoryEnabled',
      'awarenessMode',
      'awarenessNudgeEnabled',
      'awarenessSkillEvolutionEnabled',
      'memoryMaintenanceMode',
    ],
    awarenessSettingKey,
  ],
  [
    ['acpHostEnabled'],
    (identityKey, key) => identitySettingKey(REMOTE_IDENTITY_SETTINGS_PREFIX, identityKey, key),
  ],
  [
    [...sidebarOrders],
    (identityKey, key) => identitySettingKey(projectSettingPrefix, identityKey, key),
  ],
];

/** The settings of earlier versions that an identity can take over. */
export const claimableSettings: readonly string[] = families.flatMap(([keys]) => keys);

/** Returns the key under which this version stores a setting. Throws `CLAIM_SETTING_NOT_ALLOWED` for any other. */
export function claimedSettingKey(identityKey: string, key: string): string {
  const family = families.find(([keys]) => keys.includes(key));
  if (!family) throw new IdentityClaimError('CLAIM_SETTING_NOT_ALLOWED');
  return family[1](identityKey, key);
}
