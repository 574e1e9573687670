import { untilAborted } from '#shared/async/abort.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TokenSource, UnauthorizedContext } from './api/api-session.ts';
import type { AuthData } from './credential/credential.ts';

type Refreshed = Partial<AuthData> & Pick<AuthData, 'token'>;

interface AccessTokensDeps {
  /** Returns the current credential, unless there is none or the server has rejected it. */
  credential: () => AuthData | undefined;
  sessionGeneration: () => number;
  refresh: (credential: AuthData) => Promise<Refreshed>;
  /** Called only if the refreshed session is still the current one, as is `onRejected`. */
  onRefreshed: (change: Refreshed) => void;
  onRejected: (shouldEmitExpired: boolean) => void;
  /** Called when a refresh starts and when it ends. */
  onActivity: () => void;
  log: CategoryLogger;
}

export interface AccessTokenInfo {
  token: string;
  /** Milliseconds since the epoch. */
  expireTimeMs: number;
}

export interface FreshTokenOptions {
  /** Refreshes even if the current token has not expired. */
  forceRefresh?: boolean;
  signal?: AbortSignal;
}

export interface RefreshOptions {
  /** Defaults to true. */
  emitExpiredOnCredentialFailure?: boolean;
  signal?: AbortSignal;
}

/** A token that is about to expire might do so in transit. */
const expiryMarginMs = 60_000;
/** Keeps a server that refuses even new tokens from causing a refresh with every request. */
const RECOVERY_REFRESH_THROTTLE_MS = 2000;

/** Hands out access tokens and refreshes them. Concurrent callers share one refresh. */
export class AccessTokens implements TokenSource {
  readonly #deps: AccessTokensDeps;
  readonly #refreshes = new SingleFlight<number, string | null>();
  /** The earlier tokens of this session. A 401 for one of them says nothing about the current token. */
  readonly #outdated = new Set<string>();
  #lastRefreshCompletedAt = 0;

  constructor(deps: AccessTokensDeps) {
    this.#deps = deps;
  }

  get isRefreshing(): boolean {
    return this.#refreshes.isRunning(this.#deps.sessionGeneration());
  }

  /** Returns the current token unless it has expired. Never refreshes. */
  getAccessTokenInfo(): AccessTokenInfo | null {
    const credential = this.#deps.credential();
    if (!credential || expiryOf(credential) <= Date.now()) return null;
    return { token: credential.token, expireTimeMs: expiryOf(credential) };
  }

  /** Returns null if nobody is signed in. Throws if the token has expired and the refresh fails transiently. */
  async ensureFreshAccessToken(options: FreshTokenOptions = {}): Promise<string | null> {
    const { forceRefresh = false, signal } = options;
    const credential = this.#deps.credential();
    if (!credential) return null;
    if (!forceRefresh && expiryOf(credential) - Date.now() > expiryMarginMs)
      return credential.token;
    const generation = this.#deps.sessionGeneration();
    try {
      return await this.refresh({ signal });
    } catch (error) {
      signal?.throwIfAborted();
      if (generation !== this.#deps.sessionGeneration()) return null;
      const unexpired = this.getAccessTokenInfo();
      if (forceRefresh || !unexpired) throw error;
      return unexpired.token;
    }
  }

  async recoverAccessTokenFromUnauthorized({
    rejectedToken,
    signal,
  }: Partial<UnauthorizedContext> = {}): Promise<string | null> {
    const credential = this.#deps.credential();
    if (!credential || signal?.aborted) return null;
    if (rejectedToken !== undefined && rejectedToken !== credential.token) {
      // A request of another session must not be repeated as the current user.
      return this.#outdated.has(rejectedToken) ? credential.token : null;
    }
    // After the clock was set back, the last refresh seems to lie in the future.
    if (Math.abs(Date.now() - this.#lastRefreshCompletedAt) < RECOVERY_REFRESH_THROTTLE_MS) {
      return rejectedToken === undefined ? credential.token : null;
    }
    return this.refresh({ signal });
  }

  /** Returns the new token, or null if the credential was rejected or replaced. Throws on transient failures. */
  async refresh(options: RefreshOptions): Promise<string | null> {
    const { emitExpiredOnCredentialFailure = true, signal } = options;
    const credential = this.#deps.credential();
    if (!credential) return null;
    const refreshing = this.#refreshes.run(this.#deps.sessionGeneration(), () =>
      this.#refresh(credential, emitExpiredOnCredentialFailure),
    );
    this.#deps.onActivity();
    return untilAborted(refreshing.finally(this.#deps.onActivity), signal);
  }

  /** Resolves when the running refresh has ended, whatever its outcome, or when the signal aborts. */
  async waitForRefresh(signal: AbortSignal): Promise<void> {
    if (this.isRefreshing) await this.refresh({ signal }).catch(() => {});
  }

  /** Forgets the previous session. */
  reset(): void {
    this.#outdated.clear();
    this.#lastRefreshCompletedAt = 0;
  }

  async #refresh(credential: AuthData, shouldEmitExpired: boolean): Promise<string | null> {
    const { refresh, sessionGeneration, onRefreshed, onRejected, log } = this.#deps;
    const generation = sessionGeneration();
    const isCurrent = () => generation === sessionGeneration() && this.#deps.credential();
    try {
      const change = await refresh(credential);
      if (!isCurrent()) return null;
      this.#outdated.add(credential.token);
      this.#lastRefreshCompletedAt = Date.now();
      onRefreshed(change);
      return change.token;
    } catch (error) {
      const failure = { code: errorCode(error), reason: errorMessage(error) };
      log.warn('Failed to refresh the access token', failure);
      if (!hasErrorCode(error, 'INVALID_GRANT', 'IDENTITY_MISMATCH')) throw error;
      if (isCurrent()) onRejected(shouldEmitExpired);
      return null;
    }
  }
}

/** The token of a web session that is being restored counts as expired. */
function expiryOf({ expiresAt, webIdentitySession }: AuthData): number {
  return webIdentitySession?.phase === 'restoring' ? 0 : Date.parse(expiresAt);
}
