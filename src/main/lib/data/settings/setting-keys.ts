import { captureLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';

/** Whether questions that nobody answers are answered with what the agent recommends. */
export const questionAutoSelectSetting = 'questionAutoSelect';

/** Settings that each person has for themselves; all others belong to the device. Owners add theirs. */
const personalSettings: ReadonlySet<string> = new Set([
  'modelLevel',
  'thinkingLevel',
  questionAutoSelectSetting,
]);

const personalSettingPrefix = '__identityPreference:';
/** Where the sidebar keeps each person's projects and their order. */
export const projectSettingPrefix = '__localProjectIdentity:';
const connectorSettingPrefix = '__connectorIdentity:';
const hostProgramsSetting = '__vzxHostPrograms';

/** What only its owner reads and writes, by rules of its own. */
const ownedSettings = [
  {
    prefix: hostProgramsSetting,
    refusal: 'Host program permissions require the trusted settings service',
  },
  {
    prefix: connectorSettingPrefix,
    refusal: 'Connector identity settings require the scoped facade',
  },
  { prefix: projectSettingPrefix, refusal: 'Project identity settings require the scoped facade' },
];

/** The key under which one person's value of a setting is stored. */
export function identitySettingKey(prefix: string, identityKey: string, key: string): string {
  return prefix + JSON.stringify([identityKey, key]);
}

/** Where the value of a setting is stored that anybody may name, also a page. */
export function resolveSettingKey(key: string): string {
  const owned = ownedSettings.find(({ prefix }) => key.startsWith(prefix));
  if (owned) throw new Error(owned.refusal);
  if (!personalSettings.has(key)) return key;
  const { identityKey } = getChatIdentityScope() ?? captureLocalIdentityScope();
  return identitySettingKey(personalSettingPrefix, identityKey, key);
}
