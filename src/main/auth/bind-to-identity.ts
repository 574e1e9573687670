import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { isIdentityPaused } from '#main/auth/identity/scope.ts';
import { bindIdentityWindow } from '#main/lib/desktop/window-services/identity-window.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/**
 * Calls `onEnded` once when the identity has left. The returned function stops that. A pause ends nothing, because the
 * same identity returns.
 */
export function bindToIdentity(
  scope: LocalIdentityScope | undefined,
  onEnded: () => void,
): Dispose {
  const accounts = getAuthManagerV2();
  return bindIdentityWindow(scope, onEnded, {
    isCurrent: (one) => isIdentityHostScopeCurrent(one) || isIdentityPaused(one),
    readValidUntil: () => accounts.getLocalIdentityStatus().validUntil,
    onStatusChanged: accounts.onLocalIdentityStatusChanged,
  });
}
