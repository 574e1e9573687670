import * as z from 'zod';
import { createServiceClient, ServiceError } from '#main/auth/api/service-client.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { DeadlineError } from '#shared/async/deadline.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { effectiveWorkbenchesPath } from '#shared/workbenches/market.ts';
import {
  type CachedWorkbench,
  type FreshWorkbench,
  normalizeCachedWorkbench,
  normalizeRemotePage,
  stripInstallCredentials,
  WorkbenchMarketContractError,
} from './market-items.ts';

const pageSize = 50;
const pageLimit = 20;

const cacheSetting = defineSetting({
  key: 'workbenchMarket',
  schema: z.object({ fetchedAt: z.number(), workbenches: z.array(z.unknown()) }).optional(),
  default: undefined,
  scope: 'identity',
});

export interface MarketplaceFailure {
  reason:
    | 'unauthorized'
    | 'rate_limited'
    | 'server'
    | 'request_failed'
    | 'timeout'
    | 'network'
    | 'invalid_response';
  status?: number;
  requestId?: string;
  retryAfterMs?: number;
}

export type MarketplaceAnswer =
  | { status: 'fresh'; workbenches: FreshWorkbench[] }
  | {
      status: 'cached';
      workbenches: CachedWorkbench[];
      fetchedAt: number;
      failure?: MarketplaceFailure;
    }
  | { status: 'unavailable'; workbenches: []; failure?: MarketplaceFailure };

/** Sends one page request. */
export type RequestPage = (page: number) => Promise<{ data: unknown; requestId?: string }>;

export interface WorkbenchFetchResult {
  workbenches: FreshWorkbench[];
  requestIds: string[];
  pageCount: number;
  durationMs: number;
}

interface Deps {
  requestPage: RequestPage;
  log: CategoryLogger;
  now?: () => number;
}

/** Reads which workbench packages the signed-in account may use, and keeps the last good answer. */
export class WorkbenchMarketplaceService {
  readonly #deps: Deps;
  readonly #now: () => number;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** Asks the market. If that fails, the answer is the last good one, with which nothing can be installed. */
  async refresh(): Promise<MarketplaceAnswer> {
    let result: WorkbenchFetchResult;
    try {
      result = await this.fetchAllAvailableWorkbenches();
    } catch (error) {
      if (isIdentityError(error)) throw error;
      return this.fallbackToCache(toMarketplaceFailure(error));
    }
    const { workbenches } = result;
    const cached = workbenches.map(stripInstallCredentials);
    setSetting(cacheSetting, { fetchedAt: this.#now(), workbenches: cached });
    return { status: 'fresh', workbenches };
  }

  async fetchAllAvailableWorkbenches(): Promise<WorkbenchFetchResult> {
    const found = new Map<string, FreshWorkbench>();
    const requestIds: string[] = [];
    let durationMs = 0;
    let pageCount = 0;
    for (let page = 1; page <= pageLimit;) {
      const startedAt = this.#now();
      const { data, requestId } = await this.#deps.requestPage(page);
      durationMs += this.#now() - startedAt;
      pageCount += 1;
      if (requestId !== undefined) requestIds.push(requestId);
      const { items, currentPage, lastPage } = normalizeRemotePage(data, page);
      for (const item of items) if (!found.has(item.id)) found.set(item.id, item);
      if (currentPage >= lastPage) {
        return { workbenches: Array.from(found.values()), requestIds, pageCount, durationMs };
      }
      page = Math.max(page, currentPage) + 1;
    }
    const message = 'Workbench marketplace pagination exceeded its safety limit';
    throw new WorkbenchMarketContractError(message);
  }

  readCacheOnly(): MarketplaceAnswer {
    const { log } = this.#deps;
    try {
      const cached = readCache();
      if (cached) {
        log.info('Workbench marketplace cache loaded', describe(cached));
        return { status: 'cached', ...cached };
      }
      log.debug('Workbench marketplace cache unavailable');
    } catch (error) {
      const message = 'Failed to read workbench marketplace cache';
      log.warn(message, { error: errorMessage(error) });
    }
    return { status: 'unavailable', workbenches: [] };
  }

  fallbackToCache(failure: MarketplaceFailure): MarketplaceAnswer {
    const { log } = this.#deps;
    const { reason: failureReason, status, requestId } = failure;
    const fields = { failureReason, status, requestId };
    try {
      const cached = readCache();
      if (cached) {
        const message = 'Workbench marketplace refresh failed, using last-known-good';
        log.warn(message, { ...describe(cached), ...fields });
        return { status: 'cached', ...cached, failure };
      }
    } catch (error) {
      const message = 'Failed to read workbench marketplace fallback cache';
      log.warn(message, { error: errorMessage(error) });
    }
    log.warn('Workbench marketplace refresh failed', fields);
    return { status: 'unavailable', workbenches: [], failure };
  }
}

/** Asks the market of the signed-in account's deployment. */
export function createPageRequest(
  options: Partial<Parameters<typeof createServiceClient>[0]> = {},
): RequestPage {
  const client = createServiceClient({
    baseUrl: () => getOpenApiBaseUrl(),
    errorCodes: { default: 'WORKBENCH_MARKET_FAILED' },
    ...options,
  });
  return (page) =>
    client.send({
      method: 'GET',
      path: effectiveWorkbenchesPath,
      query: { 'pagination.current_page': `${page}`, 'pagination.page_size': `${pageSize}` },
    });
}

export function toMarketplaceFailure(error: unknown): MarketplaceFailure {
  if (error instanceof WorkbenchMarketContractError || error instanceof SyntaxError) {
    return { reason: 'invalid_response' };
  }
  if (!(error instanceof ServiceError)) return { reason: 'request_failed' };
  const { reason, status, requestId, retryAfterMs, cause } = error.failure;
  const facts = {
    ...(status !== undefined && { status }),
    ...(requestId !== undefined && { requestId }),
  };
  if (reason === 'signed-out' || status === 403) return { reason: 'unauthorized', ...facts };
  if (status === 429) {
    return {
      reason: 'rate_limited',
      ...facts,
      ...(retryAfterMs !== undefined && { retryAfterMs }),
    };
  }
  if (status !== undefined && status >= 500) return { reason: 'server', ...facts };
  if (reason === 'invalid') return { reason: 'invalid_response', ...facts };
  if (reason !== 'unreachable') return { reason: 'request_failed', ...facts };
  return { reason: isTimeout(cause) ? 'timeout' : 'network' };
}

function isTimeout(cause: unknown): boolean {
  const name = cause instanceof Error ? cause.name : '';
  return cause instanceof DeadlineError || name === 'AbortError' || name === 'TimeoutError';
}

function isIdentityError(error: unknown): boolean {
  return error instanceof CodedError && error.code.startsWith('IDENTITY_');
}

function readCache(): { fetchedAt: number; workbenches: CachedWorkbench[] } | undefined {
  const stored = getSetting(cacheSetting, { throwOnError: true });
  if (!stored) return undefined;
  const workbenches = stored.workbenches
    .map(normalizeCachedWorkbench)
    .filter((item) => item !== null);
  return { fetchedAt: stored.fetchedAt, workbenches };
}

function describe({
  fetchedAt,
  workbenches,
}: {
  fetchedAt: number;
  workbenches: CachedWorkbench[];
}) {
  const ids = workbenches.slice(0, 20).map(({ id }) => id);
  return { resultSource: 'cached', cachedAt: fetchedAt, count: workbenches.length, ids };
}
