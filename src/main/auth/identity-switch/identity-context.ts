import { malformed } from '#main/auth/account-records/envelope.ts';
import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthUser } from '#main/auth/credential/credential.ts';
import type { AccountIdentity } from '#main/auth/signed-in-account.ts';
import type { RequestedIdentity } from '#shared/account/identity-switch.ts';

/** Throws unless the user is the identity that was asked for. */
export function validateIdentityContext(requested: RequestedIdentity, user: AuthUser): void {
  if (requested.userId && requested.userId !== user.id) {
    const message = 'switched token user does not match the selected account';
    throw new AuthError('IDENTITY_MISMATCH', message);
  }
  if (requested.target === 'c') {
    if (user.isBiz) throw malformed('switched token did not leave the enterprise identity');
    return;
  }
  if (!user.isBiz) throw malformed('switched token is not an enterprise identity');
  if (user.orgId !== requested.orgId) {
    throw malformed('switched token organization does not match requested identity');
  }
  if (user.teamId !== requested.teamId) {
    throw malformed('switched token team does not match requested identity');
  }
}

/** Returns the user's identity. Throws if the record does not identify exactly one. */
export function exactIdentity(user: Partial<AuthUser>): AccountIdentity {
  const { id: userId, isBiz, orgId, teamId, orgType = null } = user;
  if (!userId?.trim() || typeof isBiz !== 'boolean') {
    throw new AuthError('IDENTITY_SELECTION_REQUIRED', 'account identity is incomplete');
  }
  if (!isBiz) return { target: 'c', userId, orgId: null, teamId: null, orgType: null };
  if (!orgId || !teamId) {
    throw new AuthError('IDENTITY_SELECTION_REQUIRED', 'enterprise identity is incomplete');
  }
  return { target: 'biz', userId, orgId, teamId, orgType };
}
