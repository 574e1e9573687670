import type { AccountAccessToken } from '#main/auth/auth-token-service.ts';
import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ExtensionPoint } from '#shared/profile/extension-point.ts';

export interface AsrUser {
  uid: string;
  token: string;
  /** Empty if the account has none. */
  name: string;
  email: string;
}

/** Finds the user id under which the recognition service knows the owner of an access token. */
export interface AsrUserIdStrategy {
  resolveUserId(request: {
    token: string;
    getAuthenticatedUserId: () => string;
  }): Promise<string | null>;
}

/** The recognition service and the account service give the user the same id. */
export const accountStrategy: AsrUserIdStrategy = {
  resolveUserId: async ({ getAuthenticatedUserId }) => getAuthenticatedUserId() || null,
};

/** Asks the account service for the id, once for each token. */
export class QuotaUsageStrategy implements AsrUserIdStrategy {
  readonly #fetchQuotaUsage: (token: string) => Promise<{ userId: string }>;
  readonly #log: CategoryLogger;
  #cachedUserId: { tokenFingerprint: string; userId: string } | undefined;

  constructor(deps: {
    fetchQuotaUsage: (token: string) => Promise<{ userId: string }>;
    log: CategoryLogger;
  }) {
    this.#fetchQuotaUsage = deps.fetchQuotaUsage;
    this.#log = deps.log;
  }

  async resolveUserId({ token }: { token: string }): Promise<string | null> {
    const tokenFingerprint = sha256Hex(token);
    if (this.#cachedUserId?.tokenFingerprint === tokenFingerprint) return this.#cachedUserId.userId;
    try {
      const { userId } = await this.#fetchQuotaUsage(token);
      if (!userId) return null;
      this.#cachedUserId = { tokenFingerprint, userId };
      return userId;
    } catch (error) {
      this.#log.warn('Failed to get userId from OpenAPI', { error: errorMessage(error) });
      return null;
    }
  }
}

interface AsrAuthDeps {
  accounts: {
    getUser(): { id: string; name?: string; email?: string } | null | undefined;
  };
  tokens: {
    getToken(): AccountAccessToken | null;
    update(): Promise<AccountAccessToken | null>;
  };
  userIds: Pick<ExtensionPoint<AsrUserIdStrategy>, 'resolve'>;
  log: CategoryLogger;
}

const tokenMarginMs = 300_000;

/**
 * Returns the user who signs the connection to the recognition service, or undefined if it has to do without. Throws if
 * the identity changes meanwhile.
 */
export async function getUserForAsrAuth({
  accounts,
  tokens,
  userIds,
  log,
}: AsrAuthDeps): Promise<AsrUser | undefined> {
  const scope = getChatIdentityScope();
  const assertCurrent = (): void => {
    if (scope) assertLocalIdentityScope(scope);
  };
  const user = accounts.getUser();
  log.debug('Preparing ASR auth', { hasUser: Boolean(user) });
  if (!user) {
    log.warn('No user found - WebSocket will connect WITHOUT auth!');
    return undefined;
  }
  let current = tokens.getToken();
  if (!current || current.expireTime - Date.now() < tokenMarginMs) {
    log.info('Token missing or expiring soon, calling update()...');
    current = await tokens.update();
  }
  assertCurrent();
  const token = current?.accessToken;
  const getAuthenticatedUserId = (): string => accounts.getUser()?.id ?? '';
  const uid = token
    ? await userIds.resolve().resolveUserId({ token, getAuthenticatedUserId })
    : null;
  assertCurrent();
  if (!token || !uid) {
    log.error(`Failed to prepare auth - token: ${Boolean(token)}, uid: ${uid ?? ''}`);
    return undefined;
  }
  log.info(`VABU auth prepared: uid=${uid}, token length=${token.length}`);
  return { uid, token, name: user.name ?? '', email: user.email ?? '' };
}
