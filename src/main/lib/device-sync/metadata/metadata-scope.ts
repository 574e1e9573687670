import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { captureDataOwner } from '#main/auth/identity/scope.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { isDatabaseOpen } from '#main/lib/data/db/database.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getPersistedGatewayDeviceId } from '../gateway/device-name.ts';

/** One identity on this computer, in one app mode. Everything that is synced belongs to a scope. */
export interface MetadataScope {
  /** Where the identity signs in. */
  authority: string;
  userId: string;
  orgId: string | null;
  identityKey: string;
  /** The app mode. */
  industry: string;
  namespace: string;
  /** Whether each identity owns its data. */
  isolated: boolean;
  /** Changes with each sign-in, so that work of an earlier one is recognised. */
  authorizationId: string;
  deviceId: string;
}

/** Returns the key under which the tables keep what belongs to the scope. It is the same after each sign-in. */
export function metadataScopeKey(scope: MetadataScope): string {
  const { authority, userId, orgId, identityKey, industry, namespace, deviceId } = scope;
  const parts = [authority, userId, orgId, identityKey, industry, namespace, deviceId];
  return sha256Hex(JSON.stringify(parts)).slice(0, 32);
}

/** Returns the scope of the signed-in identity, or undefined while its data may not be synced. */
export function deriveMetadataScope(accounts: AuthManager): MetadataScope | undefined {
  const context = accounts.getCommittedAuthContextSnapshot();
  const { scope } = accounts.getLocalIdentityStatus();
  const deviceId = getPersistedGatewayDeviceId();
  if (businessAdmission.isBlocked() || !isDatabaseOpen() || !context || !scope || !deviceId)
    return undefined;
  const { authRealm, sessionOrigin, accountId, orgId, identity } = context;
  const { authContextGeneration, profileGeneration, identityVersion } = context;
  return {
    authority: sessionOrigin || (authRealm === 'premiumIam' ? '' : getOpenApiBaseUrl()),
    userId: accountId,
    orgId: identity.target === 'biz' ? orgId : null,
    identityKey: scope.identityKey,
    industry: AppProfile.appModeId,
    namespace: getCurrentSessionNamespace(),
    isolated: captureDataOwner(scope) !== undefined,
    authorizationId: JSON.stringify([
      authContextGeneration,
      profileGeneration,
      identityVersion,
      scope.activationId,
    ]),
    deviceId,
  };
}
