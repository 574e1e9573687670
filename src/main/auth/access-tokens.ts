import { untilAborted } from '#shared/async/abort.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TokenSource, UnauthorizedContext } from './api/api-session.ts';
import type { AuthData, AuthTokens } from './credential/credential.ts';

interface AccessTokensDeps {
  /** The current sign-in, unless there is none or the server has ended it. */
  credential: () => AuthData | undefined;
  refresh: (credential: AuthData) => Promise<AuthTokens>;
  /** Both are told only of the sign-in that is still the current one. */
  onRefreshed: (tokens: AuthTokens) => void;
  onEnded: () => void;
  log: CategoryLogger;
}

export interface AccessTokenInfo {
  token: string;
  /** In milliseconds since 1970. */
  expireTimeMs: number;
}

export interface FreshTokenOptions {
  /** Also when the present token seems to be good. */
  forceRefresh?: boolean;
  signal?: AbortSignal;
}

/** A token that is about to expire may do so on its way. */
const expiryMargin = 60_000;
/** A server that refuses even new tokens must not be asked for another one with each request. */
const RECOVERY_REFRESH_THROTTLE_MS = 2000;

/** Gives out access tokens and renews them, once for all who ask at the same time. */
export class AccessTokens implements TokenSource {
  readonly #deps: AccessTokensDeps;
  readonly #refreshes = new SingleFlight<string, string | null>();
  /** The earlier tokens of this sign-in, whose refusal says nothing about the present one. */
  readonly #outdated = new Set<string>();
  #lastRefreshCompletedAt = 0;

  constructor(deps: AccessTokensDeps) {
    this.#deps = deps;
  }

  /** The present one if it is good. Never asks the server. */
  getAccessTokenInfo(): AccessTokenInfo | null {
    const credential = this.#deps.credential();
    const expireTimeMs = Date.parse(credential?.expiresAt ?? '');
    return credential && expireTimeMs > Date.now()
      ? { token: credential.token, expireTimeMs }
      : null;
  }

  /** Null when nobody is signed in. It throws when a token cannot be had right now. */
  async ensureFreshAccessToken({ forceRefresh = false, signal }: FreshTokenOptions = {}): Promise<
    string | null
  > {
    const credential = this.#deps.credential();
    if (!credential) return null;
    const remaining = Date.parse(credential.expiresAt) - Date.now();
    if (!forceRefresh && remaining > expiryMargin) return credential.token;
    try {
      return await this.#refresh(credential, signal);
    } catch (error) {
      signal?.throwIfAborted();
      if (forceRefresh || remaining <= 0) throw error;
      return credential.token;
    }
  }

  async recoverAccessTokenFromUnauthorized({
    rejectedToken,
    signal,
  }: Partial<UnauthorizedContext> = {}): Promise<string | null> {
    const credential = this.#deps.credential();
    if (!credential || signal?.aborted) return null;
    if (rejectedToken !== undefined && rejectedToken !== credential.token) {
      // The token of another sign-in: the request must not go on as somebody else.
      return this.#outdated.has(rejectedToken) ? credential.token : null;
    }
    if (Date.now() - this.#lastRefreshCompletedAt < RECOVERY_REFRESH_THROTTLE_MS) {
      return rejectedToken === undefined ? credential.token : null;
    }
    return this.#refresh(credential, signal);
  }

  /** For a new sign-in. */
  reset(): void {
    this.#outdated.clear();
    this.#lastRefreshCompletedAt = 0;
  }

  #refresh(credential: AuthData, signal?: AbortSignal): Promise<string | null> {
    const key = keyOf(credential);
    const refreshing = this.#refreshes.run(key, async () => {
      const { refresh, onRefreshed, onEnded, log } = this.#deps;
      const isCurrent = (): boolean => keyOf(this.#deps.credential()) === key;
      try {
        const tokens = await refresh(credential);
        if (!isCurrent()) return null;
        this.#outdated.add(credential.token);
        this.#lastRefreshCompletedAt = Date.now();
        onRefreshed(tokens);
        return tokens.token;
      } catch (error) {
        log.warn('Access token not renewed', {
          code: errorCode(error),
          reason: errorMessage(error),
        });
        if (errorCode(error) !== 'INVALID_GRANT') throw error;
        if (isCurrent()) onEnded();
        return null;
      }
    });
    return untilAborted(refreshing, signal);
  }
}

/** A personal access token serves one sign-in after another, so it alone does not tell them apart. */
function keyOf(credential: AuthData | undefined): string {
  return `${credential?.loginTimestamp} ${credential?.refreshToken}`;
}
