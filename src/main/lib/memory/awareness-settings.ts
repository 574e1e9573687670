import { captureLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { identitySettingKey } from '#main/lib/data/settings/setting-keys.ts';
import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import { IS_LOCAL_IDENTITY_MEMORY_ENABLED } from '#shared/identity-phase.ts';
import {
  type AwarenessSettings,
  awarenessSettingsSchema,
} from '#shared/memory/awareness-records.ts';

const settingPrefix = '__awarenessIdentity:';

/** The names under which the settings are stored, once per identity. */
const storedNames: Record<keyof AwarenessSettings, string> = {
  awarenessEnabled: 'awarenessMode',
  nudgeEnabled: 'awarenessNudgeEnabled',
  memoryEnabled: 'awarenessMemoryEnabled',
  skillEvolutionEnabled: 'awarenessSkillEvolutionEnabled',
  memoryMaintenanceMode: 'memoryMaintenanceMode',
};
const settingNames = awarenessSettingsSchema.keyof().options;

const changes = new Emitter<AwarenessSettings>();

/** Calls the listener within the identity whose settings have changed. */
export const onAwarenessSettingsChanged = changes.on;

export function readAwarenessSettingsSnapshot(): AwarenessSettings {
  const stored = settingNames.map((name) => [name, readStoredSetting(keyOf(name))] as const);
  return awarenessSettingsSchema.parse(Object.fromEntries(stored));
}

/** Changes the given settings of the current identity and returns all of them. */
export function updateAwarenessSettings(patch: Partial<AwarenessSettings>): AwarenessSettings {
  for (const name of settingNames) {
    if (patch[name] !== undefined) writeStoredSetting(keyOf(name), patch[name]);
  }
  const settings = readAwarenessSettingsSnapshot();
  changes.emit(settings);
  return settings;
}

/** Returns whether this release has memory and somebody is signed in. The user's settings are not considered. */
export function isAwarenessRuntimeAllowed(): boolean {
  return IS_LOCAL_IDENTITY_MEMORY_ENABLED && getChatIdentityScope() !== undefined;
}

export function assertAwarenessRuntimeAllowed(): void {
  if (!isAwarenessRuntimeAllowed()) throw new CodedError('AWARENESS_DISABLED');
}

/** Returns whether the current identity's turns get memory. */
export function isAwarenessEffectivelyEnabled(): boolean {
  return isAwarenessRuntimeAllowed() && readAwarenessSettingsSnapshot().awarenessEnabled;
}

function keyOf(name: keyof AwarenessSettings): string {
  const { identityKey } = getChatIdentityScope() ?? captureLocalIdentityScope();
  return awarenessSettingKey(identityKey, storedNames[name]);
}

/** Returns the stored key of a setting, for an identity that need not be signed in. */
export function awarenessSettingKey(identityKey: string, storedName: string): string {
  return identitySettingKey(settingPrefix, identityKey, storedName);
}
