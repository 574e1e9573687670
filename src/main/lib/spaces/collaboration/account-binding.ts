import type { AuthManager } from '#main/auth/auth-manager.ts';

/** What the collaboration needs of the signed-in account. */
export interface CollaborationAccount extends Pick<
  AuthManager,
  'isIdentityCalibrated' | 'getActiveIdentity' | 'getAccessTokenInfo'
> {
  getUser: () => ReturnType<AuthManager['getUser']> | null;
  ensureFreshAccessTokenResult: (
    ...options: Parameters<AuthManager['ensureFreshAccessTokenResult']>
  ) => Promise<{ token: string } | { token: null; failureReason: string }>;
  /** Has the account service confirm the identity. Returns whether it has. */
  bootstrap: (...options: Parameters<AuthManager['calibrateIdentity']>) => Promise<boolean>;
}

export function toCollaborationAccount(accounts: AuthManager): CollaborationAccount {
  return {
    isIdentityCalibrated: () => accounts.isIdentityCalibrated(),
    getActiveIdentity: () => accounts.getActiveIdentity(),
    getUser: () => accounts.getUser(),
    getAccessTokenInfo: () => accounts.getAccessTokenInfo(),
    ensureFreshAccessTokenResult: (options) => accounts.ensureFreshAccessTokenResult(options),
    async bootstrap(options) {
      await accounts.calibrateIdentity(options).catch(() => undefined);
      return accounts.isIdentityCalibrated();
    },
  };
}

/** Returns the account as one connection may see it. Once the connection is no longer current, nobody is signed in. */
export function bindConnection(
  account: CollaborationAccount,
  isCurrent?: () => boolean,
): CollaborationAccount {
  if (!isCurrent) return account;
  const holds = (): boolean => {
    try {
      return isCurrent();
    } catch {
      return false;
    }
  };
  const read = <Value>(get: () => Value, absent: Value): Value => {
    if (!holds()) return absent;
    const value = get();
    return holds() ? value : absent;
  };
  const signedOut = { token: null, failureReason: 'no_credentials' };
  return {
    isIdentityCalibrated: () => read(() => account.isIdentityCalibrated(), false),
    getActiveIdentity: () => read(() => account.getActiveIdentity(), null),
    getUser: () => read(() => account.getUser(), null),
    getAccessTokenInfo: () => read(() => account.getAccessTokenInfo(), null),
    async ensureFreshAccessTokenResult(options) {
      if (!holds()) return signedOut;
      const result = await account.ensureFreshAccessTokenResult(options);
      return holds() ? result : signedOut;
    },
    bootstrap: async (options) => holds() && (await account.bootstrap(options)) && holds(),
  };
}
