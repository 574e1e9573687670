import type {
  GoogleAuthSnapshot,
  GoogleOAuthConfig,
  GoogleToken,
} from '#shared/app-connectors/google-auth.ts';
import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  type IssuedTokens,
  refreshGoogleAccessToken,
  type TokenEndpoint,
  TokenRefusal,
} from './token-endpoint.ts';

interface Deps {
  endpoint: TokenEndpoint;
  wait?: typeof delay;
}

const refreshMarginMs = 60_000;
const retryDelaysMs = [500, 2000, 5000];

/** Holds the user's sign-in to Google and keeps its access token fresh. */
export class GoogleAuth {
  readonly #endpoint: TokenEndpoint;
  readonly #wait: typeof delay;
  #config: GoogleOAuthConfig | undefined;
  #token: GoogleToken | undefined;
  #refresh: Promise<string> | undefined;
  #isDirty = false;
  #revision = 0;

  constructor({ endpoint, wait = delay }: Deps) {
    this.#endpoint = endpoint;
    this.#wait = wait;
  }

  get token(): GoogleToken | undefined {
    return this.#token;
  }

  /** Takes over what the host has stored. */
  hydrate(config: GoogleOAuthConfig | undefined, token: GoogleToken | undefined): void {
    this.#config = config;
    this.#replaceToken(token);
  }

  signIn(token: GoogleToken): void {
    this.#replaceToken(token);
    this.#recordChange('sign-in');
  }

  signOut(): void {
    this.#replaceToken(undefined);
    this.#recordChange('logout');
  }

  requireConfig(): GoogleOAuthConfig {
    if (!this.#config) throw new Error('The Google client ID is missing. Add it to the connector.');
    return this.#config;
  }

  /** Returns the credentials for the host to store. `consume` marks them as stored. */
  exportSnapshot(consume: boolean): GoogleAuthSnapshot {
    const dirty = this.#isDirty;
    if (consume) this.#isDirty = false;
    return { token: this.#token ?? null, dirty, revision: this.#revision };
  }

  /** Returns an access token. Concurrent callers share one refresh. */
  async getGoogleAccessToken(mustRefresh = false): Promise<string> {
    const { log, now } = this.#endpoint;
    const token = this.#token;
    if (!token) throw new Error('Not authenticated with Google');
    const { accessToken, refreshToken, expiresAt } = token;
    const hasExpired = expiresAt !== undefined && now() + refreshMarginMs >= expiresAt;
    if (!mustRefresh && !hasExpired) return accessToken;
    if (!refreshToken) {
      // The API refuses an expired token with an error that the caller reports.
      log.warn('Google access token refresh skipped because refresh token is unavailable', {
        forced: mustRefresh,
        hasExpiry: expiresAt !== undefined,
      });
      return accessToken;
    }
    if (this.#refresh) {
      log.debug('Google access token refresh already in progress');
      return this.#refresh;
    }
    const refresh = this.#refreshGoogleAccessTokenWithRetry(mustRefresh).finally(() => {
      if (this.#refresh === refresh) this.#refresh = undefined;
    });
    this.#refresh = refresh;
    return refresh;
  }

  async #refreshGoogleAccessTokenWithRetry(isForced: boolean): Promise<string> {
    const { log } = this.#endpoint;
    const token = this.#token;
    if (!token?.refreshToken) {
      throw new Error('Google access token expired and no refresh token available');
    }
    const config = this.requireConfig();
    log.info('Refreshing Google access token', { forced: isForced });
    const issued = await this.#requestTokens(token.refreshToken, config);
    // Another sign-in may have replaced this one as well.
    if (this.#token !== token) {
      throw new Error('Google auth runtime was cleared during token refresh');
    }
    const { accessToken, refreshToken = token.refreshToken, expiresAt } = issued;
    this.#token = { ...token, accessToken, refreshToken, expiresAt };
    this.#recordChange('refresh-access-token');
    return accessToken;
  }

  async #requestTokens(refreshToken: string, config: GoogleOAuthConfig): Promise<IssuedTokens> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await refreshGoogleAccessToken(this.#endpoint, refreshToken, config);
      } catch (error) {
        const delayMs = retryDelaysMs[attempt - 1];
        if (delayMs === undefined || !isTransient(error)) throw error;
        this.#endpoint.log.warn('Google access token refresh retrying', {
          attempt,
          error: errorMessage(error),
          delayMs,
        });
        await this.#wait(delayMs);
      }
    }
  }

  /** A refresh of the previous sign-in goes on, but nobody waits for it any more. */
  #replaceToken(token: GoogleToken | undefined): void {
    this.#token = token;
    this.#refresh = undefined;
  }

  #recordChange(reason: string): void {
    this.#isDirty = true;
    this.#revision++;
    this.#endpoint.log.debug('Google auth state changed', { reason, revision: this.#revision });
  }
}

/** Tells whether the same refresh may succeed later. */
function isTransient(error: unknown): boolean {
  if (!(error instanceof TokenRefusal)) return true;
  return error.status === 408 || error.status === 429 || error.status >= 500;
}
