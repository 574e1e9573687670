import { unwatchFile, watchFile } from 'node:fs';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import {
  captureDataOwner,
  getChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { seedRemoteIdentitySettingsForActivation } from '#main/lib/data/settings/remote-identity-settings.ts';
import {
  identitySettingKey,
  REMOTE_IDENTITY_SETTINGS_PREFIX,
} from '#main/lib/data/settings/setting-keys.ts';
import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { devicePolicyFile, isDisabledOnDevice } from './managed-device-policy.ts';
import { isRemoteAccessOffered, persistVisibleSnapshot, remoteRollout } from './remote-rollout.ts';

/** What decides whether other devices may work on this computer, in the order in which it decides. */
type ConnectableFact =
  | 'org-policy-disabled'
  | 'rollout-confirmed-denied'
  | 'user-switch-unreadable'
  | 'user-switch-on-and-accepting'
  | 'runtime-not-accepting'
  | 'user-switch-off';

const ACP_HOST_ENABLED_SETTING_KEY = 'acpHostEnabled';

const changes = new Emitter();
let connectionScope: LocalIdentityScope | undefined;
let isAdmitted = false;

/** Calls the listener when it may have changed whether other devices can work on this computer. */
export const onRemoteAccessChanged = (listener: () => void): Dispose => {
  const stops = [
    changes.on(listener),
    remoteRollout.onChange(listener),
    // An organisation can forbid it at any time.
    AppProfile.onRuntimeChange(listener),
  ];
  return () => disposeAll(stops);
};

/** Has a change of a managed computer's policy noticed within a minute, until disposed. */
function watchDevicePolicy(): Dispose {
  const file = devicePolicyFile();
  const note = (): void => changes.emit();
  watchFile(file, { interval: 60_000, persistent: false }, note);
  return () => unwatchFile(file, note);
}

function switchKey(): string {
  const owner = getChatIdentityScope() ?? captureDataOwner();
  return owner
    ? identitySettingKey(
        REMOTE_IDENTITY_SETTINGS_PREFIX,
        owner.identityKey,
        ACP_HOST_ENABLED_SETTING_KEY,
      )
    : ACP_HOST_ENABLED_SETTING_KEY;
}

/** Returns whether the current user has switched on remote access. */
export function isAcpHostEnabled(): boolean {
  return readStoredSetting(switchKey()) === true;
}

/** Stores the current user's switch. Returns whether it has changed. */
export function writeAcpHostEnabledSetting(isEnabled: boolean): boolean {
  if (isAcpHostEnabled() === isEnabled) return false;
  writeStoredSetting(switchKey(), isEnabled);
  changes.emit();
  return true;
}

/** Names the identity whose sessions other devices reach, or none while the host is not running. */
export function setAcpHostConnectionScope(scope: LocalIdentityScope | undefined): void {
  connectionScope = scope;
  changes.emit();
}

/** Reads the switch of the identity that other devices reach. Returns undefined if it cannot be read. */
export function readAcpHostEnabledSetting(): boolean | undefined {
  const scope = connectionScope;
  return ignoreIdentityError(() => {
    if (scope) return runWithChatIdentityScope(scope, isAcpHostEnabled);
    // Accounts that share their data share the switch too.
    return captureDataOwner() ? undefined : isAcpHostEnabled();
  });
}

/** Returns whether an organisation or the administrator of this computer forbids remote access. */
export function isRemoteControlDisabledByPolicy(): boolean {
  return AppProfile.agent.remoteControlDisabled() || isDisabledOnDevice('remote-control');
}

export function isAcpHostPolicyAdmitted(): boolean {
  return isAdmitted;
}

export function setAcpHostPolicyAdmission(admitted: boolean): void {
  if (admitted === isAdmitted) return;
  isAdmitted = admitted;
  changes.emit();
}

let admittedOwner: string | undefined;

/** Admits remote access if the service offers it. Until the service has answered, each identity is decided once. */
function syncRemoteAdmission(): void {
  const owner = ignoreIdentityError(captureDataOwner)?.identityKey ?? '';
  if (remoteRollout.get() === undefined && owner === admittedOwner) return;
  // The first identity keeps the choice that was made when the accounts of this computer shared their settings.
  if (owner && owner !== admittedOwner)
    seedRemoteIdentitySettingsForActivation(owner, [ACP_HOST_ENABLED_SETTING_KEY]);
  admittedOwner = owner;
  setAcpHostPolicyAdmission(isRemoteAccessOffered(getAuthManagerV2().getUser()?.id));
}

/** Keeps the admission up to date until disposed. */
export function followRemoteAdmission(): Dispose {
  const accounts = getAuthManagerV2();
  const stops = [
    // The policy can also allow again what it has forbidden, so this does not depend on the connection.
    watchDevicePolicy(),
    accounts.onLocalIdentityStatusChanged(syncRemoteAdmission),
    remoteRollout.onChange(() => {
      persistVisibleSnapshot(accounts.getUser()?.id);
      syncRemoteAdmission();
    }),
  ];
  syncRemoteAdmission();
  return () => disposeAll(stops);
}

export function isAcpHostAcceptingConnections(): boolean {
  if (isRemoteControlDisabledByPolicy() || !isAdmitted) return false;
  return readAcpHostEnabledSetting() ?? false;
}

/** Returns what the gateway is told, and the fact that decides. No value means that this is not known. */
export function resolveConnectablePublication(): { value?: boolean; fact: ConnectableFact } {
  if (isRemoteControlDisabledByPolicy()) return { value: false, fact: 'org-policy-disabled' };
  if (remoteRollout.get() === false) return { value: false, fact: 'rollout-confirmed-denied' };
  const isEnabled = readAcpHostEnabledSetting();
  if (isEnabled === undefined) return { fact: 'user-switch-unreadable' };
  if (!isEnabled) return { value: false, fact: 'user-switch-off' };
  return isAcpHostAcceptingConnections()
    ? { value: true, fact: 'user-switch-on-and-accepting' }
    : { fact: 'runtime-not-accepting' };
}

function ignoreIdentityError<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch (error) {
    if (error instanceof LocalIdentityError) return undefined;
    throw error;
  }
}
