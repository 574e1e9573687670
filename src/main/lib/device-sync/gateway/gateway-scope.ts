import type { TokenSource } from '#main/auth/api/api-session.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';

/** The identity that a connection serves. */
export interface GatewayScope {
  sessionGeneration: number;
  identityVersion: number;
  userId: string;
  orgId: string | null;
  /** Only while the connection is reserved for the collaboration. */
  connectionIdentity?: string;
}

export type GatewayAccounts = TokenSource &
  Pick<
    AuthManager,
    | 'getAccessToken'
    | 'getAuthSessionGeneration'
    | 'getIdentityVersion'
    | 'getUser'
    | 'isAuthenticated'
    | 'isBusinessCredentialBlocked'
    | 'isIdentityCalibrated'
    | 'onAuthContextChanged'
    | 'onAuthReadinessChanged'
    | 'onIdentityCalibrated'
  >;

/** Returns whom the account signs in, or null. Without `isStrict`, an unconfirmed identity counts too. */
export function readAccountScope(
  accounts: GatewayAccounts,
  isStrict: boolean,
): GatewayScope | null {
  if (accounts.isBusinessCredentialBlocked()) return null;
  if (isStrict && !(accounts.isIdentityCalibrated() && accounts.isAuthenticated())) return null;
  const user = accounts.getUser();
  const identityVersion = accounts.getIdentityVersion();
  if (!user?.id || identityVersion === null) return null;
  return {
    sessionGeneration: accounts.getAuthSessionGeneration(),
    identityVersion,
    userId: user.id,
    orgId: user.orgId || null,
  };
}
