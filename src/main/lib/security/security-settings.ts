import * as z from 'zod';
import { defineSetting, type Setting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { SECURITY_GLOBAL_PROTECTION_DEFAULTS as defaults } from '#shared/profile/security-policy.ts';
import { maxBulkDeleteThreshold, type SecuritySettings } from '#shared/security/security-center.ts';
import { isSecurityCenterEnabled } from './security-gate.ts';

type Field = keyof SecuritySettings;

const ownedByAccount = { scope: 'identity', formerScope: 'device' } as const;

const defineSwitch = (key: string, isOn: boolean) =>
  defineSetting({ ...ownedByAccount, key, schema: z.boolean(), default: isOn });

const switches = {
  vzxStrictReadControl: defineSwitch('internal:sandboxStrictReadControl', false),
  sensitiveDataDetectionEnabled: defineSwitch(
    'internal:sensitiveDataDetection',
    defaults.sensitiveDataDetection,
  ),
  fileDeleteProtectionEnabled: defineSwitch(
    'internal:fileDeleteProtection',
    defaults.fileDeleteProtection,
  ),
  bulkDeleteProtectionEnabled: defineSwitch(
    'internal:bulkDeleteProtection',
    defaults.bulkDeleteProtection,
  ),
} satisfies Partial<Record<Field, Setting<boolean>>>;

const thresholdSetting = defineSetting({
  ...ownedByAccount,
  key: 'internal:bulkDeleteThreshold',
  schema: z.int().min(1).max(maxBulkDeleteThreshold),
  default: defaults.bulkDeleteThreshold,
});

const policyNames: Partial<Record<Field, string>> = {
  sensitiveDataDetectionEnabled: 'sensitiveDataDetection',
  fileDeleteProtectionEnabled: 'fileDeleteProtection',
  bulkDeleteProtectionEnabled: 'bulkDeleteProtection',
  bulkDeleteThreshold: 'bulkDeleteThreshold',
};

const detectionChanged = new Emitter();
export const onDetectionSettingChanged = detectionChanged.on;

export class SecurityCenterSettingManagedError extends CodedError {
  readonly fields: Field[];

  constructor(fields: Field[]) {
    super('SECURITY_SETTING_MANAGED', { details: { fields } });
    this.fields = fields;
  }
}

/** Returns the organisation's detection policy in its object form. */
export function readDetectionPolicy() {
  const policy = AppProfile.agent.globalProtection().sensitiveDataDetection;
  return typeof policy === 'boolean' ? { enabled: policy } : (policy ?? {});
}

/** Takes each value from the organisation's policy, else from the user's setting. */
export function resolveGlobalProtection(): Omit<
  SecuritySettings,
  'vzxStrictReadControl' | 'fileDeleteProtectionEnabled'
> {
  const policy = AppProfile.agent.globalProtection();
  return {
    sensitiveDataDetectionEnabled:
      readDetectionPolicy().enabled ?? getSetting(switches.sensitiveDataDetectionEnabled),
    bulkDeleteProtectionEnabled:
      policy.bulkDeleteProtection ?? getSetting(switches.bulkDeleteProtectionEnabled),
    bulkDeleteThreshold: policy.bulkDeleteThreshold ?? getSetting(thresholdSetting),
  };
}

/** Returns whether agents may only delete to the trash. */
export function isFileDeleteProtectionEnabled(): boolean {
  return (
    AppProfile.agent.globalProtection().fileDeleteProtection ??
    getSetting(switches.fileDeleteProtectionEnabled)
  );
}

export function isStrictReadControlManaged(): boolean {
  return AppProfile.policy.flagWhenReady('agent.vzxStrictReadControl');
}

/** Returns whether the sandbox hides even ordinary files outside the task's folders. */
export function isVzxStrictReadControlEnabled(): boolean {
  return (
    isStrictReadControlManaged() ||
    getSetting(switches.vzxStrictReadControl, { throwOnError: true })
  );
}

export function getSecurityCenterSettings(): SecuritySettings {
  return {
    ...resolveGlobalProtection(),
    fileDeleteProtectionEnabled: isFileDeleteProtectionEnabled(),
    vzxStrictReadControl: isVzxStrictReadControlEnabled(),
  };
}

/** Lists the settings that the organisation has fixed. */
export function listManagedSettings(): Field[] {
  const managed = AppProfile.agent.managedGlobalProtectionFields();
  const fields = (Object.keys(policyNames) as Field[]).filter((field) =>
    managed.includes(policyNames[field]!),
  );
  return isStrictReadControlManaged() ? [...fields, 'vzxStrictReadControl'] : fields;
}

/** Applies the update. If it touches a managed setting, nothing changes and the call throws. */
export function updateSecurityCenterSettings(update: Partial<SecuritySettings>): SecuritySettings {
  const refused = listManagedSettings().filter((field) => update[field] !== undefined);
  if (refused.length > 0) throw new SecurityCenterSettingManagedError(refused);
  for (const [field, setting] of Object.entries(switches)) {
    const value = update[field as Field];
    if (typeof value === 'boolean') setSetting(setting, value);
  }
  if (update.sensitiveDataDetectionEnabled !== undefined) detectionChanged.emit();
  if (update.bulkDeleteThreshold !== undefined) {
    const whole = Math.trunc(update.bulkDeleteThreshold);
    setSetting(thresholdSetting, Math.min(Math.max(whole, 1), maxBulkDeleteThreshold));
  }
  return getSecurityCenterSettings();
}

/** Returns the settings that the sandbox applies. Where it cannot follow the user's, it uses the defaults. */
export function getVzxSecurityProtectionPolicy(
  environment: 'local' | 'vm' | 'vzx',
  platform = process.platform,
): SecuritySettings {
  const settings = getSecurityCenterSettings();
  const isOn = isSecurityCenterEnabled(platform);
  if (isOn && (platform === 'win32' || platform === 'darwin')) return settings;
  const withoutDetection = { ...settings, sensitiveDataDetectionEnabled: false };
  if (isOn && platform === 'linux' && environment === 'vzx') return withoutDetection;
  return {
    ...withoutDetection,
    bulkDeleteProtectionEnabled: true,
    bulkDeleteThreshold: defaults.bulkDeleteThreshold,
  };
}
