import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { FeatureScope, TrustedIdentity } from '#main/lib/config/gates/feature-scope.ts';
import { type ConfigServiceParams, configServiceSourceKey } from './service-params.ts';

export type ConfigAccounts = Pick<
  AuthManager,
  | 'ensureFreshAccessToken'
  | 'recoverAccessTokenFromUnauthorized'
  | 'getAuthRealm'
  | 'getAuthSessionGeneration'
  | 'getIdentityVersion'
  | 'getUser'
  | 'isIdentityCalibrated'
>;

/** Returns the signed-in account's access token. Throws `UNAUTHORIZED` if there is none. */
export async function readConfigAuthToken(accounts: ConfigAccounts): Promise<string> {
  const token = await accounts.ensureFreshAccessToken({});
  if (!token) throw new AuthError('UNAUTHORIZED', 'identity is unavailable');
  return token;
}

export function assertScopeCurrent(isCurrent: () => boolean): void {
  if (!isCurrent()) throw new Error('Mirt configuration scope expired');
}

/** Pins the current session. The record stays current until the account signs in, out or switches identity. */
export function captureSession(accounts: ConfigAccounts): TrustedIdentity {
  const identityVersion = accounts.getIdentityVersion() ?? 0;
  const authSessionGeneration = accounts.getAuthSessionGeneration();
  const isCurrent = (): boolean =>
    accounts.isIdentityCalibrated() &&
    accounts.getIdentityVersion() === identityVersion &&
    accounts.getAuthSessionGeneration() === authSessionGeneration;
  return { identityVersion, authSessionGeneration, isCurrent };
}

/** Returns the scope of the signed-in account, or undefined until its identity is confirmed. */
export function createFeatureScope(
  accounts: ConfigAccounts,
  params: ConfigServiceParams,
  clientVersion: string,
  isCurrent: () => boolean,
): FeatureScope | undefined {
  const user = accounts.getUser();
  if (!user || !accounts.isIdentityCalibrated()) return undefined;
  const isSameUser = (): boolean => {
    const { id, orgId, teamId } = accounts.getUser() ?? {};
    return id === user.id && orgId === user.orgId && teamId === user.teamId;
  };
  return {
    userId: user.id,
    orgId: user.orgId ?? undefined,
    teamId: user.teamId ?? undefined,
    clientVersion,
    sourceKey: configServiceSourceKey(params),
    isCurrent,
    async getAuthToken() {
      const token = await readConfigAuthToken(accounts);
      // Otherwise the next account's values would be fetched for this scope.
      assertScopeCurrent(isCurrent);
      return token;
    },
    captureTrustedIdentity() {
      const session = captureSession(accounts);
      return { ...session, isCurrent: () => session.isCurrent() && isSameUser() };
    },
  };
}

/** Returns the fields that tell scopes apart, for the keys of what is stored per scope. */
export function scopeOwner({ userId, orgId, teamId }: FeatureScope): (string | null)[] {
  return [userId, orgId ?? null, teamId ?? null];
}
