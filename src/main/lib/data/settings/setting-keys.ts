import {
  captureLocalIdentityScope,
  findIdentityScope,
  getChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { projectSettingPrefix } from '../db/metadata-write.ts';
import type { Setting } from './define-setting.ts';

const identityPreferencePrefix = '__identityPreference:';

export const REMOTE_IDENTITY_SETTINGS_PREFIX = '__remoteIdentity:';

/** Key families that only their owning service may read and write. The first match decides the message. */
const guardedFamilies = [
  ['__vzxHostPrograms', 'Host program permissions require the trusted settings service'],
  ['__vadavorIdentity:', 'VadaVor identity settings require the scoped facade'],
  [REMOTE_IDENTITY_SETTINGS_PREFIX, 'Remote identity settings require the scoped facade'],
  ['__executionIdentity:', 'Execution identity settings require the scoped facade'],
  ['__awarenessIdentity:', 'Awareness identity settings require the scoped facade'],
  ['__connectorIdentity:', 'Connector identity settings require the scoped facade'],
  [projectSettingPrefix, 'Project identity settings require the scoped facade'],
] as const;

/** Throws if the key belongs to a guarded family. */
export function assertGenericSettingKey(key: string): void {
  const family = guardedFamilies.find(([prefix]) => key.startsWith(prefix));
  if (family) throw new Error(family[1]);
}

/** Returns the key under which one identity's value of a setting is stored. */
export function identitySettingKey(prefix: string, identityKey: string, key: string): string {
  return prefix + JSON.stringify([identityKey, key]);
}

/** Returns the stored key of a setting. For an identity setting it names the current identity. */
export function resolveIdentityPreferenceKey({
  key,
  scope,
  formerScope,
}: Pick<Setting<unknown>, 'key' | 'scope' | 'formerScope'>): string {
  if (scope === 'device') return key;
  const known = formerScope ? findIdentityScope() : getChatIdentityScope();
  const { identityKey } = known ?? captureLocalIdentityScope();
  return identityPreferenceKey(identityKey, key);
}

/** Returns the stored key of an identity setting, for an identity that need not be signed in. */
export function identityPreferenceKey(identityKey: string, key: string): string {
  return identitySettingKey(identityPreferencePrefix, identityKey, key);
}
