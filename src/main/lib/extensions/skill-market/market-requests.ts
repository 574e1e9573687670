import {
  createServiceClient,
  type ServiceClientOptions,
  type ServiceRequest,
} from '#main/auth/api/service-client.ts';
import { noReadRetry } from '#main/lib/config/product-api/api-config.ts';
import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { toMarketError } from './share-api-error.ts';

export interface MarketRequestDeps extends Pick<ServiceClientOptions, 'createSession'> {
  userAgent: string;
  timeoutMs: number;
  retryCount: number;
  getClientHeaders: (appModeId?: string) => Record<string, string>;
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
  /** Names the data's source to the tracker. */
  source?: string;
}

export const defaultRequestOptions = { timeoutMs: 15_000, retryCount: 3, wait: delay };

/** Sends requests to a public market as the signed-in identity, or anonymously while nobody is signed in. */
export class MarketRequests {
  protected readonly requests: MarketRequestDeps & { getBaseUrl: () => string };

  constructor(deps: MarketRequestDeps & { getBaseUrl: () => string }) {
    this.requests = deps;
  }

  /** Returns the parsed answer. `label` names the request in the log. */
  protected async request(
    label: string,
    { appModeId, ...request }: ServiceRequest & { appModeId?: string },
  ): Promise<unknown> {
    const { getBaseUrl, getClientHeaders, userAgent, timeoutMs, createSession, log } =
      this.requests;
    const client = createServiceClient({
      baseUrl: getBaseUrl,
      errorCodes: (failure) => toMarketError(failure, label, log),
      timeoutMs,
      readRetry: noReadRetry,
      getClientHeaders: () => ({ 'User-Agent': userAgent, ...getClientHeaders(appModeId) }),
      createSession,
    });
    return (await client.send({ ...request, allowAnonymous: true })).data;
  }

  /** Repeats a request that gets no answer, with growing pauses. An error status is an answer. */
  async fetchWithRetry<Result>(
    send: () => Promise<Result>,
    options: RetryOptions = {},
  ): Promise<Result> {
    const { retryCount, wait, log } = this.requests;
    const { tracker, kind = 'list', source = 'legacy', beforeSend } = options;
    for (let retriesLeft = options.retriesLeft ?? retryCount; ; retriesLeft -= 1) {
      beforeSend?.();
      tracker?.request(kind, source);
      try {
        return await send();
      } catch (error) {
        if (retriesLeft <= 0 || !hasErrorCode(error, 'API_UNREACHABLE')) throw error;
        tracker?.retry(kind);
        const fields = { kind, source, retriesLeft, error: errorMessage(error) };
        log.warn('Request failed, retrying...', fields);
        await wait(backoffDelay(retryCount - retriesLeft, { firstMs: 1000 }));
      }
    }
  }
}
