import { isDeepStrictEqual } from 'node:util';
import { untilAborted } from '#shared/async/abort.ts';
import { DeadlineError, longestTimerMs } from '#shared/async/deadline.ts';
import { type KpwTokenMaterial, normalizeKpwAccessTokenResponse } from './credential-response.ts';
import { KpwManagedAuthError, type KpwManagedAuthErrorCode } from './managed-auth-error.ts';

/** The member of an organisation for whom a token is fetched. */
export interface KpwManagedIdentity {
  readonly identityKey: string;
  /** Changes whenever the identity has to be confirmed anew. */
  readonly epoch: string | number;
  /** The organisation that the token must belong to. */
  readonly expectedCorpId?: string;
}

export interface KpwAccessTokenLease
  extends KpwTokenMaterial, Pick<KpwManagedIdentity, 'identityKey' | 'epoch'> {}

export interface KpwCredentialProvider {
  /** Returns the service's answer in any of its forms. */
  fetchAccessToken: (request: {
    identity: KpwManagedIdentity;
    forceRefresh: boolean;
    signal: AbortSignal;
  }) => Promise<unknown>;
}

interface Options {
  now?: () => number;
  /** A token is replaced this long before it expires, or after three quarters of a shorter life. */
  expirationSafetyWindowMs?: number;
  /** A token that lives shorter is refused. */
  minimumUsableTtlMs?: number;
  /** Called for the first of several failures in a row. */
  onCredentialUnavailable?: (code: KpwManagedAuthErrorCode) => void;
}

interface EnsureOptions {
  signal?: AbortSignal;
  forceRefresh?: boolean;
  /** A token that the server has refused, and that must not be returned. */
  rejectedAccessToken?: string;
}

type Status = 'idle' | 'fetching' | 'refreshing' | 'ready' | 'failed';

interface Flight {
  controller: AbortController;
  forceRefresh: boolean;
  promise: Promise<KpwAccessTokenLease>;
}

const DEFAULT_EXPIRATION_SAFETY_WINDOW_MS = 5 * 60_000;
const DEFAULT_MINIMUM_USABLE_TTL_MS = 60_000;

/**
 * Holds the access token of one identity at a time. Concurrent callers share a request, and a token is replaced before it
 * expires. Every failure is a `KpwManagedAuthError`.
 */
export class KpwAccessTokenService {
  readonly #provider: KpwCredentialProvider;
  readonly #options: Required<Omit<Options, 'onCredentialUnavailable'>> &
    Pick<Options, 'onCredentialUnavailable'>;
  #status: Status = 'idle';
  #lease: KpwAccessTokenLease | undefined;
  #lastErrorCode: KpwManagedAuthErrorCode | undefined;
  #lastRejectedAccessToken: string | undefined;
  #isUnavailable = false;
  #identity: KpwManagedIdentity | undefined;
  #flight: Flight | undefined;
  #refreshTimer: NodeJS.Timeout | undefined;

  constructor(provider: KpwCredentialProvider, options: Options = {}) {
    this.#provider = provider;
    this.#options = {
      now: Date.now,
      expirationSafetyWindowMs: DEFAULT_EXPIRATION_SAFETY_WINDOW_MS,
      minimumUsableTtlMs: DEFAULT_MINIMUM_USABLE_TTL_MS,
      ...options,
    };
  }

  getSnapshot() {
    const hasExpired = this.#status === 'ready' && !this.#usableLease;
    return {
      status: hasExpired ? 'idle' : this.#status,
      identityKey: this.#identity?.identityKey ?? null,
      epoch: this.#identity?.epoch ?? null,
      issuedAtMs: this.#lease?.issuedAtMs ?? null,
      expiresAtMs: this.#lease?.expiresAtMs ?? null,
      lastErrorCode: this.#lastErrorCode ?? null,
    };
  }

  /**
   * Returns a token of the active identity, which is the first one that asks. An abort ends only this caller's wait.
   */
  async ensureToken(
    identity: KpwManagedIdentity,
    options: EnsureOptions = {},
  ): Promise<KpwAccessTokenLease> {
    const { signal, forceRefresh = false } = options;
    if (signal?.aborted) throw new KpwManagedAuthError('KPW_TOKEN_FETCH_ABORTED');
    this.#identity ??= { ...identity };
    this.#assertActive(identity);
    const guarded = options.rejectedAccessToken ?? this.#lastRejectedAccessToken;
    if (!forceRefresh) {
      // Only a forced request asks the service again, or each command would.
      if (this.#status === 'failed' && this.#lastErrorCode === 'KPW_TOKEN_NOT_ROTATED') {
        throw new KpwManagedAuthError('KPW_TOKEN_NOT_ROTATED');
      }
      const lease = this.#usableLease;
      if (lease) return this.#rejectUnrotatedToken(lease, guarded);
    }
    const running = this.#flight;
    if (running && forceRefresh && !running.forceRefresh) {
      await waitForCaller(
        running.promise.catch(() => undefined),
        signal,
      );
      return this.ensureToken(identity, options);
    }
    if (!running && forceRefresh) this.#lease = undefined;
    const { promise } = running ?? this.#startFlight(identity, forceRefresh);
    return this.#rejectUnrotatedToken(await waitForCaller(promise, signal), guarded);
  }

  /** Drops a token that the server has refused. The next one must be another. */
  markAccessTokenRejected(
    identity: KpwManagedIdentity,
    accessToken: string,
    code: KpwManagedAuthErrorCode,
  ): void {
    this.#assertActive(identity);
    if (this.#lease?.accessToken !== accessToken) return;
    this.#lastRejectedAccessToken = accessToken;
    this.#drop('idle', code);
  }

  /** Forgets the token and the identity. Whoever waits for a token gets an error. */
  invalidate(): void {
    this.#flight?.controller.abort();
    this.#flight = undefined;
    this.#identity = undefined;
    this.#lastRejectedAccessToken = undefined;
    this.#isUnavailable = false;
    this.#drop('idle');
  }

  /** Makes the identity the active one. */
  completeIdentityTransition(identity: KpwManagedIdentity): void {
    if (isDeepStrictEqual({ ...identity }, this.#identity)) return;
    this.invalidate();
    this.#identity = { ...identity };
  }

  #assertActive(identity: KpwManagedIdentity): void {
    if (isDeepStrictEqual({ ...identity }, this.#identity)) return;
    throw new KpwManagedAuthError('KPW_IDENTITY_CHANGED');
  }

  get #usableLease(): KpwAccessTokenLease | undefined {
    const lease = this.#lease;
    return lease && this.#refreshTimeOf(lease) > this.#options.now() ? lease : undefined;
  }

  #refreshTimeOf({ issuedAtMs, expiresAtMs }: KpwAccessTokenLease): number {
    const quarterOfLife = (expiresAtMs - issuedAtMs) / 4;
    return expiresAtMs - Math.min(this.#options.expirationSafetyWindowMs, quarterOfLife);
  }

  #startFlight(identity: KpwManagedIdentity, forceRefresh: boolean): Flight {
    clearTimeout(this.#refreshTimer);
    this.#status = forceRefresh || this.#lease ? 'refreshing' : 'fetching';
    this.#lastErrorCode = undefined;
    const controller = new AbortController();
    const promise = this.#fetchLease({ ...identity }, forceRefresh, controller.signal).finally(
      () => {
        if (this.#flight === flight) this.#flight = undefined;
      },
    );
    const flight: Flight = { controller, forceRefresh, promise };
    this.#flight = flight;
    return flight;
  }

  async #fetchLease(
    identity: KpwManagedIdentity,
    forceRefresh: boolean,
    signal: AbortSignal,
  ): Promise<KpwAccessTokenLease> {
    const { now, minimumUsableTtlMs } = this.#options;
    try {
      const response = await untilAborted(
        this.#provider.fetchAccessToken({ identity, forceRefresh, signal }),
        signal,
      );
      const { identityKey, epoch, expectedCorpId } = identity;
      const material = normalizeKpwAccessTokenResponse(response, {
        receivedAtMs: now(),
        expectedCorpId,
      });
      if (material.expiresAtMs - material.issuedAtMs < minimumUsableTtlMs) {
        throw new KpwManagedAuthError('KPW_TOKEN_TTL_TOO_SHORT');
      }
      const lease = Object.freeze({ ...material, identityKey, epoch });
      this.#lease = lease;
      this.#status = 'ready';
      this.#scheduleRefresh(lease);
      return lease;
    } catch (error) {
      const safeError = toSafeError(error, signal);
      // The service may serve another identity by now.
      if (!signal.aborted) this.#fail(safeError.code);
      throw safeError;
    }
  }

  #scheduleRefresh(lease: KpwAccessTokenLease): void {
    clearTimeout(this.#refreshTimer);
    const delay = this.#refreshTimeOf(lease) - this.#options.now();
    if (delay <= 0) return;
    this.#refreshTimer = setTimeout(
      () => {
        const identity = this.#identity;
        if (this.#lease !== lease || !identity) return;
        if (this.#usableLease) this.#scheduleRefresh(lease);
        else this.ensureToken(identity).catch(() => {});
      },
      Math.min(delay, longestTimerMs),
    ).unref();
  }

  #rejectUnrotatedToken(
    lease: KpwAccessTokenLease,
    guarded: string | undefined,
  ): KpwAccessTokenLease {
    if (lease.accessToken !== guarded) {
      this.#isUnavailable = false;
      if (this.#lastRejectedAccessToken === guarded) this.#lastRejectedAccessToken = undefined;
      return lease;
    }
    const code = 'KPW_TOKEN_NOT_ROTATED';
    if (this.#lease === lease) this.#fail(code);
    throw new KpwManagedAuthError(code);
  }

  #fail(code: KpwManagedAuthErrorCode): void {
    this.#drop('failed', code);
    if (this.#isUnavailable) return;
    this.#isUnavailable = true;
    this.#options.onCredentialUnavailable?.(code);
  }

  #drop(status: Status, code?: KpwManagedAuthErrorCode): void {
    clearTimeout(this.#refreshTimer);
    this.#lease = undefined;
    this.#status = status;
    this.#lastErrorCode = code;
  }
}

async function waitForCaller<Value>(
  promise: Promise<Value>,
  signal: AbortSignal | undefined,
): Promise<Value> {
  try {
    return await untilAborted(promise, signal);
  } catch (error) {
    throw signal?.aborted ? new KpwManagedAuthError('KPW_TOKEN_FETCH_ABORTED') : error;
  }
}

function toSafeError(error: unknown, signal: AbortSignal): KpwManagedAuthError {
  if (error instanceof KpwManagedAuthError) return error;
  if (signal.aborted) return new KpwManagedAuthError('KPW_IDENTITY_CHANGED');
  const isTimeout =
    error instanceof DeadlineError || (error instanceof Error && error.name === 'TimeoutError');
  const { retryAfterMs } = error as { retryAfterMs?: number };
  return new KpwManagedAuthError(isTimeout ? 'KPW_TOKEN_FETCH_TIMEOUT' : 'KPW_TOKEN_FETCH_FAILED', {
    retryAfterMs,
  });
}
