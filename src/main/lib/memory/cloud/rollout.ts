import { createHash } from 'node:crypto';
import { registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { parseIfText } from '#main/lib/config/gates/value-rules.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { cloudMemoryRolloutSchema } from '#shared/profile/schema/standalone.ts';

interface RolloutConfig {
  enabled: boolean;
  cloudRecallSharePercent: number;
  cloudReflectionEnabled: boolean;
}

export interface RolloutPolicy {
  readonly enabled: boolean;
  readonly cloudRecallEnabled: boolean;
  readonly cloudReflectionEnabled: boolean;
}

export interface RolloutScope {
  userId?: string;
  /** Empty or missing for a personal account. */
  orgId?: string | null;
  isCurrent(): boolean;
}

export const cloudMemoryGateKey = 'memory.cloud';

const disabled: RolloutPolicy = Object.freeze({
  enabled: false,
  cloudRecallEnabled: false,
  cloudReflectionEnabled: false,
});

const changes = new Emitter();

let registration: { scope: RolloutScope } | undefined;
/** Null if the service has confirmed that it has no value. */
let remoteConfig: RolloutConfig | null | undefined;

/** Calls the listener when cloud memory may have been switched on or off. */
export const onCloudMemoryRolloutChanged = changes.on;

/** Returns what the account of the scope may use, by default that of the registered one. */
export function getCloudMemoryRolloutPolicy(
  scope: Omit<RolloutScope, 'isCurrent'> | undefined = registration?.scope,
): RolloutPolicy {
  const config = remoteConfig ?? AppProfile.memory.cloudRolloutConfig();
  if (!config.enabled) return disabled;
  if (registration && !isSameAccount(scope, registration.scope)) return disabled;
  return Object.freeze({
    enabled: true,
    cloudRecallEnabled: bucketOf(scope?.userId) < config.cloudRecallSharePercent / 100,
    cloudReflectionEnabled: config.cloudReflectionEnabled,
  });
}

/** Returns whether the service has said if cloud memory is on. Until then, an account keeps what it had. */
export function isCloudMemoryRolloutConfirmed(): boolean {
  return remoteConfig !== undefined;
}

/** Lets the service switch cloud memory on for one identity. A later call supersedes an earlier one. */
export function registerCloudMemoryRolloutFeature(scope: RolloutScope | undefined): void {
  const current = scope && { scope };
  registration = current;
  remoteConfig = undefined;
  changes.emit();
  if (!current) return;
  const accept = (value: unknown): void => {
    if (registration !== current || !current.scope.isCurrent()) return;
    const config = value === null ? null : cloudMemoryRolloutSchema.safeParse(parseIfText(value));
    if (config && !config.success) return;
    remoteConfig = config && config.data;
    changes.emit();
  };
  registerFeatureGate({
    key: cloudMemoryGateKey,
    dispatchDeletedAsNull: true,
    requireConfirmedInitialResponse: true,
    onChange: accept,
    onFetchRecovered: accept,
    onReset: () => {
      if (registration === current) resetCloudMemoryRollout();
    },
  });
}

/** Forgets what the service has said, so that nothing of an earlier identity applies. */
export function resetCloudMemoryRollout(): void {
  registration = undefined;
  remoteConfig = undefined;
  changes.emit();
}

function isSameAccount(
  scope: Omit<RolloutScope, 'isCurrent'> | undefined,
  registered: RolloutScope,
): boolean {
  return scope?.userId === registered.userId && (scope?.orgId || '') === (registered.orgId || '');
}

/** Returns the same number in [0, 1) for a user each time, so that a growing share only adds users. */
function bucketOf(userId: string | undefined): number {
  if (!userId) return 1;
  const digest = createHash('sha256').update(`memory-recall-v1:${userId}`).digest();
  return digest.readUInt32BE(0) / 2 ** 32;
}
