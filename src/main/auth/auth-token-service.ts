import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AccessTokenInfo, FreshTokenOptions } from './access-tokens.ts';
import { getAuthManagerV2 } from './accounts.ts';

export interface AccountAccessToken {
  accessToken: string;
  /** In epoch milliseconds. */
  expireTime: number;
}

interface Deps {
  /** Returns undefined until the account manager exists. */
  accounts: () =>
    | {
        getAccessTokenInfo(): AccessTokenInfo | null;
        ensureFreshAccessTokenInfo(options: FreshTokenOptions): Promise<AccessTokenInfo | null>;
      }
    | undefined;
  log: CategoryLogger;
}

/** Supplies API clients that keep the account's access token themselves. */
export class AuthTokenService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the current token without refreshing it. */
  getToken(): AccountAccessToken | null {
    return toAccountAccessToken(this.#deps.accounts()?.getAccessTokenInfo());
  }

  /** Returns a new token, or null if there is none. Never throws. */
  update(): Promise<AccountAccessToken | null> {
    return this.refreshFromV2();
  }

  async refreshFromV2(): Promise<AccountAccessToken | null> {
    const { accounts, log } = this.#deps;
    const manager = accounts();
    if (!manager) {
      log.warn('AuthTokenService.update called before AuthManager v2 init');
      return null;
    }
    try {
      return toAccountAccessToken(await manager.ensureFreshAccessTokenInfo({ forceRefresh: true }));
    } catch (error) {
      log.warn('AuthTokenService.update failed', { error: errorMessage(error) });
      return null;
    }
  }
}

function toAccountAccessToken(info: AccessTokenInfo | null | undefined): AccountAccessToken | null {
  return info ? { accessToken: info.token, expireTime: info.expireTimeMs } : null;
}

let service: AuthTokenService | undefined;

export function getAuthTokenService(): AuthTokenService {
  const log = createCategoryLogger('Auth');
  return (service ??= new AuthTokenService({ accounts: getAuthManagerV2, log }));
}
