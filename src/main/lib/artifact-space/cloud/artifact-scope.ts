import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { captureLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { ArtifactApiError } from '../artifact-api-error.ts';

/**
 * Binds one operation to the account, service and app mode that it started under. It stays the same when the same user
 * signs in again after the session has expired.
 */
export interface ArtifactScope {
  key: string;
  identityKey?: string;
  userId: string;
  orgId: string;
  appModeId: string;
  baseUrl: string;
  /** Throws 409 `IDENTITY_CHANGED` once any of them has changed. */
  assertCurrent: () => void;
}

/** Returns the current scope, or null unless a confirmed identity is signed in. */
function readArtifactScope(accounts: AuthManager): Omit<ArtifactScope, 'assertCurrent'> | null {
  const identity = accounts.isIdentityCalibrated() && accounts.getActiveIdentity();
  if (!identity) return null;
  const { userId } = identity;
  const orgId = identity.orgId ?? '';
  const local = accounts.getLocalIdentityStatus().scope;
  const baseUrl = getServiceEndpoints().resolveBaseUrl();
  const { appModeId } = AppProfile;
  const key = JSON.stringify([
    userId,
    orgId,
    identity.teamId ?? '',
    local?.activationId ?? accounts.getAuthSessionGeneration(),
    baseUrl,
    appModeId,
  ]);
  return { key, identityKey: local?.identityKey, userId, orgId, appModeId, baseUrl };
}

export function captureArtifactScope(accounts = getAuthManagerV2()): ArtifactScope {
  const scope = readArtifactScope(accounts);
  if (!scope) throw new ArtifactApiError(401, 'UNAUTHORIZED');
  captureLocalIdentityScope(getChatIdentityScope());
  return {
    ...scope,
    assertCurrent() {
      if (readArtifactScope(accounts)?.key !== scope.key)
        throw new ArtifactApiError(409, 'IDENTITY_CHANGED');
    },
  };
}
