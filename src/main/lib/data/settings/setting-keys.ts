import { captureLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';

/** Whether questions that nobody answers are answered with what the agent recommends. */
export const questionAutoSelectSetting = 'questionAutoSelect';

/** Which model answers, and how long it thinks. */
export const MODEL_PREFERENCE_KEYS: ReadonlySet<string> = new Set(['modelLevel', 'thinkingLevel']);

/** What a setting is worth that was never stored. Owners add theirs; most have none. */
export const SETTING_DEFAULTS: Readonly<Record<string, unknown>> = {
  [questionAutoSelectSetting]: false,
};

/** Settings that each person has for themselves; all others belong to the device. Owners add theirs. */
const personalSettings: ReadonlySet<string> = new Set([
  ...MODEL_PREFERENCE_KEYS,
  questionAutoSelectSetting,
]);

const personalSettingPrefix = '__identityPreference:';
/** Where the sidebar keeps each person's projects and their order. */
export const projectSettingPrefix = '__localProjectIdentity:';

/** What only its owner reads and writes, by rules of its own. */
const guardedSettings = [
  {
    prefix: '__vzxHostPrograms',
    refusal: 'Host program permissions require the trusted settings service',
  },
  {
    prefix: '__vadavorIdentity:',
    refusal: 'VadaVor identity settings require the scoped facade',
  },
  { prefix: '__remoteIdentity:', refusal: 'Remote identity settings require the scoped facade' },
  {
    prefix: '__executionIdentity:',
    refusal: 'Execution identity settings require the scoped facade',
  },
  {
    prefix: '__awarenessIdentity:',
    refusal: 'Awareness identity settings require the scoped facade',
  },
  {
    prefix: '__connectorIdentity:',
    refusal: 'Connector identity settings require the scoped facade',
  },
  { prefix: projectSettingPrefix, refusal: 'Project identity settings require the scoped facade' },
];

/** Fails for a setting that only its owner may touch. */
export function assertGenericSettingKey(key: string): void {
  const guarded = guardedSettings.find(({ prefix }) => key.startsWith(prefix));
  if (guarded) throw new Error(guarded.refusal);
}

/** What the application notes for itself. */
export function isInternalSetting(storedKey: string): boolean {
  return storedKey.startsWith('internal:');
}

/** Not for a list of all settings: other people's, and those that only their owners read. */
export function isHiddenSetting(storedKey: string): boolean {
  return storedKey.startsWith('__') || isInternalSetting(storedKey);
}

/** The key under which one person's value of a setting is stored. */
export function identitySettingKey(prefix: string, identityKey: string, key: string): string {
  return prefix + JSON.stringify([identityKey, key]);
}

/** Where the value of a setting is stored: a preference once for each person. */
export function resolveIdentityPreferenceKey(key: string): string {
  if (!personalSettings.has(key)) return key;
  const { identityKey } = getChatIdentityScope() ?? captureLocalIdentityScope();
  return identitySettingKey(personalSettingPrefix, identityKey, key);
}
