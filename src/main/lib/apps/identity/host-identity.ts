import { AsyncLocalStorage } from 'node:async_hooks';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import {
  captureDataOwner,
  runWithChatIdentityScope,
  termOfIdentity,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import type { Term } from '#main/lib/system/lease.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { parseJson } from '#shared/json.ts';
import type { InstallationRecord } from '../packages/store/installation-record.ts';

/** The identity for which an operation of the application platform runs. */
export interface HostIdentityLease extends Term {
  /** Undefined if all accounts share their data. */
  readonly scope: LocalIdentityScope | undefined;
  /** The directory that holds everything about the identity's applications. */
  readonly root: string;
  /** Throws once the identity has changed or its sign-in is paused. Call it after every wait. */
  readonly assertCurrent: () => void;
}

const leases = new AsyncLocalStorage<HostIdentityLease>();

/** Returns the lease of the signed-in identity. Throws the `LocalIdentityError` that says why there is none. */
export function captureCurrentHostIdentityLease(): HostIdentityLease {
  const scope = captureDataOwner();
  return Object.freeze({
    scope,
    root: pathManager.getHostDataRoot(scope?.identityKey),
    assertCurrent: () => {},
    ...(scope && termOfIdentity(scope)),
  });
}

/** Returns the lease of the running operation. Throws if there is none or if it is not current any more. */
export function captureHostIdentityLease(): HostIdentityLease {
  const lease = leases.getStore();
  if (!lease) throw new LocalIdentityError('IDENTITY_REQUIRED');
  lease.assertCurrent();
  return lease;
}

/** Runs the work, and everything that it calls or awaits, for the identity of the lease. */
export function runWithHostIdentityLease<Result>(
  lease: HostIdentityLease,
  work: () => Result,
): Result {
  const { scope } = lease;
  return leases.run(lease, () => (scope ? runWithChatIdentityScope(scope, work) : work()));
}

/** Waits while the sign-in of the identity is paused. Throws if the identity has changed. */
export async function waitForNkappIdentity(
  { scope, assertCurrent }: HostIdentityLease,
  signal?: AbortSignal,
): Promise<void> {
  signal?.throwIfAborted();
  if (scope) await waitForChatIdentityScope(scope, signal);
  else assertCurrent();
  signal?.throwIfAborted();
}

/** Says who may see and use an application. It comes with the product profile. */
export interface NkappAccessRule {
  readonly visible?: boolean | undefined;
  readonly enabled?: boolean | undefined;
  /** The ids of the users who may use it, if not all may. */
  readonly accounts?: readonly string[] | undefined;
  readonly organizations?: readonly string[] | undefined;
}

export interface NkappAccess {
  readonly visible: boolean;
  readonly enabled: boolean;
}

const noAccess: NkappAccess = Object.freeze({ visible: false, enabled: false });

export function resolveNkappIdentityAccess(
  rule: NkappAccessRule = {},
  scope: Pick<LocalIdentityScope, 'identityKey'> | undefined,
): NkappAccess {
  const visible = isAdmitted(rule, scope?.identityKey) && (rule.visible ?? true);
  return { visible, enabled: visible && (rule.enabled ?? true) };
}

function isAdmitted(
  { accounts, organizations }: NkappAccessRule,
  identityKey: string | undefined,
): boolean {
  if (!accounts && !organizations) return true;
  const identity = parseJson(identityKey?.replace(/^v2:/, '') ?? '');
  if (!Array.isArray(identity)) return false;
  const [, kind, userId, organizationId] = identity as unknown[];
  const isMember = kind === 'organization' && organizations?.some((id) => id === organizationId);
  return (
    (!accounts || accounts.some((id) => id === userId)) && (!organizations || isMember === true)
  );
}

export interface NkappAccessChecks {
  readonly readRule: (appId: string) => NkappAccessRule | undefined;
  /** Whether applications are offered at all. */
  readonly frameworkEnabled: () => boolean;
  /** Whether the user may have applications beside those of the product. */
  readonly userAppsEnabled: () => boolean;
  readonly isHostIntegrationApp: (appId: string) => boolean;
  readonly assertHostIntegrationInstallation: (record: InstallationRecord) => void;
}

/** Returns what tells which applications the identity of the lease may see and use. */
export function nkappAccessForIdentity(lease: HostIdentityLease, checks: NkappAccessChecks) {
  const read = (appId: string): NkappAccess => {
    lease.assertCurrent();
    const isOffered =
      checks.frameworkEnabled() && (checks.userAppsEnabled() || checks.isHostIntegrationApp(appId));
    return isOffered ? resolveNkappIdentityAccess(checks.readRule(appId), lease.scope) : noAccess;
  };
  const assert = (appId: string): void => {
    if (read(appId).enabled) return;
    const message = 'NKAPP is unavailable for this identity';
    throw new AgentCapabilityError('PERMISSION_DENIED', message);
  };
  return {
    read,
    assert,
    assertInstalled(record: InstallationRecord): void {
      assert(record.appId);
      if (checks.isHostIntegrationApp(record.appId)) {
        checks.assertHostIntegrationInstallation(record);
      }
    },
  };
}
