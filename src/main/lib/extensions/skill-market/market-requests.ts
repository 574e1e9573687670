import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { delay } from '#shared/async/abort.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface MarketRequestDeps {
  userAgent: string;
  timeoutMs: number;
  retryCount: number;
  /** Returns the identity that requests are made for, where identities are isolated. */
  captureScope: () => LocalIdentityScope | undefined;
  /** Returns a token that stays valid for some minutes, or null. */
  getAccessToken: () => Promise<string | null>;
  getClientHeaders: (appModeId?: string) => Record<string, string>;
  fetch: typeof globalThis.fetch;
  wait: (milliseconds: number) => Promise<void>;
  log: CategoryLogger;
}

/** Records where the data of a list or detail came from. */
export interface RequestTracker {
  request: (kind: 'list' | 'detail', source: string) => void;
  retry: (kind: 'list' | 'detail') => void;
  sourceResult?: (source: string, ok: boolean, isFallback?: boolean) => void;
}

export interface RetryOptions {
  retriesLeft?: number;
  tracker?: RequestTracker;
  kind?: 'list' | 'detail';
  /** Throws if the request is no longer wanted. */
  beforeSend?: () => void;
}

export const defaultRequestOptions = { timeoutMs: 15_000, retryCount: 3, wait: delay };

/** Sends requests to a public market as the signed-in identity. */
export class MarketRequests {
  protected readonly requests: MarketRequestDeps;

  constructor(deps: MarketRequestDeps) {
    this.requests = deps;
  }

  async getHeaders(appModeId?: string): Promise<Record<string, string>> {
    const { captureScope, getAccessToken, getClientHeaders, userAgent } = this.requests;
    const scope = captureScope();
    const token = await getAccessToken();
    if (scope) assertLocalIdentityScope(scope);
    return {
      Accept: 'application/json',
      'Content-Type': 'application/json',
      'User-Agent': userAgent,
      ...getClientHeaders(appModeId),
      ...(token && { Authorization: `Bearer ${token}` }),
    };
  }

  /** Returns the response, whatever its status. A timed-out request has the `transportErrorCode` "ETIMEDOUT". */
  async fetchWithTimeout(url: string, init: RequestInit = {}): Promise<Response> {
    const { captureScope, fetch, timeoutMs } = this.requests;
    const scope = captureScope();
    try {
      const response = await withDeadline(timeoutMs, (signal) => fetch(url, { ...init, signal }), {
        signal: init.signal ?? undefined,
        what: 'The market request',
      });
      if (scope) assertLocalIdentityScope(scope);
      return response;
    } catch (error) {
      if (!(error instanceof DeadlineError)) throw error;
      throw Object.assign(error, { transportErrorCode: 'ETIMEDOUT' });
    }
  }

  /** Retries requests that got no response, with growing pauses. An error status is a response. */
  async fetchWithRetry(
    url: string,
    init: RequestInit = {},
    options: RetryOptions = {},
  ): Promise<Response> {
    const { retryCount, wait, log } = this.requests;
    const { tracker, kind = 'list', beforeSend } = options;
    for (let retriesLeft = options.retriesLeft ?? retryCount; ; retriesLeft -= 1) {
      beforeSend?.();
      tracker?.request(kind, 'legacy');
      try {
        return await this.fetchWithTimeout(url, init);
      } catch (error) {
        if (retriesLeft <= 0) throw error;
        tracker?.retry(kind);
        const fields = { url, retriesLeft, error: errorMessage(error) };
        log.warn('Request failed, retrying...', fields);
        await wait(2 ** (retryCount - retriesLeft) * 1000);
      }
    }
  }
}
