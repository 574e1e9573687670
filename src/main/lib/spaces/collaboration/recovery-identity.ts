import type { AuthManager } from '#main/auth/auth-manager.ts';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { captureDataOwner } from '#main/auth/identity/scope.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceDevSession } from '../api/dev-session.ts';

interface Deps {
  accounts: Pick<
    AuthManager,
    | 'captureStrictAuthOperationIdentity'
    | 'isIdentityCalibrated'
    | 'getActiveIdentity'
    | 'getCommittedAuthContextSnapshot'
  >;
  getDevSession: () => SpaceDevSession | undefined;
  getVerifiedScope: () => SpaceScope | undefined;
  /** Returns whether the runtime works and the spaces are enabled. */
  isRunning: () => boolean;
}

/** Returns a guard that holds while the runtime may recover for the current identity, or null if it may not. */
export function captureRecoveryIdentity(deps: Deps): (() => boolean) | null {
  try {
    if (!deps.isRunning()) return null;
    const session = deps.getDevSession();
    return session ? captureDevIdentity(session, deps) : captureAccount(deps);
  } catch {
    return null;
  }
}

function captureDevIdentity(
  session: SpaceDevSession,
  { getDevSession, getVerifiedScope, isRunning }: Deps,
): (() => boolean) | null {
  if (!getVerifiedScope()) return null;
  const owner = session.user.orgId === '' ? undefined : captureDataOwner();
  const captured = JSON.stringify(session);
  return () =>
    (!owner || isIdentityHostScopeCurrent(owner)) &&
    isRunning() &&
    JSON.stringify(getDevSession()) === captured;
}

/** A personal account has no spaces with other members, but its assistant lives in one. */
function captureAccount({ accounts, isRunning }: Deps): (() => boolean) | null {
  const isSame = accounts.captureStrictAuthOperationIdentity();
  const isReady = (): boolean =>
    isRunning() &&
    accounts.isIdentityCalibrated() &&
    accounts.getActiveIdentity() !== null &&
    accounts.getCommittedAuthContextSnapshot() !== null;
  return isSame && isReady() ? () => isSame() && isReady() && isSame() : null;
}
