import type { AuthManager } from '#main/auth/auth-manager.ts';
import { captureDataOwner } from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

export interface VoiceIdentityDeps {
  accounts: Pick<
    AuthManager,
    | 'getAuthRealm'
    | 'getAuthSessionGeneration'
    | 'getIdentityVersion'
    | 'getUser'
    | 'isAuthenticated'
    | 'isBusinessCredentialBlocked'
    | 'isIdentityCalibrated'
  >;
  getEnvironment: () => string;
}

export interface VoiceIdentity {
  user: NonNullable<ReturnType<AuthManager['getUser']>>;
  /** Changes with everything that makes recognition belong to somebody else. */
  key: string;
}

/** Returns whom recognition is for, or null. With `requireReady`, also null while the account cannot be used. */
export function readVoiceIdentity(
  { accounts, getEnvironment }: VoiceIdentityDeps,
  requireReady = true,
): VoiceIdentity | null {
  const isReady = (): boolean =>
    !accounts.isBusinessCredentialBlocked() &&
    accounts.isAuthenticated() &&
    accounts.isIdentityCalibrated();
  if (requireReady && !isReady()) return null;
  const user = accounts.getUser();
  const version = accounts.getIdentityVersion();
  if (!user?.id || version === null) return null;
  let scope: LocalIdentityScope | undefined;
  try {
    scope = captureDataOwner();
  } catch {
    return null;
  }
  const key = JSON.stringify([
    accounts.getAuthSessionGeneration(),
    version,
    user.id,
    user.orgId || '',
    scope?.identityKey ?? accounts.getAuthRealm(),
    scope?.identityVersion,
    scope?.activationId,
    getEnvironment(),
  ]);
  return { user, key };
}
