import type { Dispose } from '#shared/async/disposable.ts';
import { getAuthManagerV2 } from '../accounts.ts';
import type { AuthManager } from '../auth-manager.ts';
import { loginReasons, postLoginHookManager } from './hook-manager.ts';
import { registerProfilePostLoginHooks } from './profile-hooks.ts';

/** Fires the post-login hooks after each sign-in until disposed. Must start before a sign-in is restored. */
export function startPostLoginHooks(
  accounts: Pick<AuthManager, 'onAuthContextCommitted'> = getAuthManagerV2(),
  manager = postLoginHookManager,
): Dispose {
  registerProfilePostLoginHooks(undefined, manager);
  return accounts.onAuthContextCommitted(({ reason, snapshot, identityBoundaryChanged }) => {
    // A stored sign-in whose verification has expired is first committed by its calibration.
    const isLateRestore = reason === 'identity-calibrated' && identityBoundaryChanged;
    const loginReason = isLateRestore
      ? 'restored'
      : loginReasons.find((candidate) => candidate === reason);
    if (!loginReason) return;
    manager.fire({ userId: snapshot.accountId, orgId: snapshot.orgId }, { reason: loginReason });
  });
}
