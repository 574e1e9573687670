import { MutationCache, QueryCache, QueryClient } from '@tanstack/react-query';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isCancelled, isConnectionLost, isIdentityStale } from './error-classifiers.ts';

interface Deps {
  log: CategoryLogger;
  /** Reports a failed mutation, unless the mutation sets `meta.showsFailure` and shows the error itself. */
  showFailure: (error: unknown) => void;
}

/** Creates the cache for results of the main process. */
export function createQueryClient({ log, showFailure }: Deps): QueryClient {
  const isExpected = (error: unknown): boolean =>
    isCancelled(error) || isConnectionLost(error) || isIdentityStale(error);
  return new QueryClient({
    defaultOptions: {
      // The main process is reachable even offline, and it already retries where that helps.
      queries: { networkMode: 'always', retry: false, refetchOnWindowFocus: false },
      mutations: { networkMode: 'always', retry: false },
    },
    queryCache: new QueryCache({
      onError(error, query) {
        if (isExpected(error)) return;
        log.warn('A query failed', { path: query.queryKey[1], error: errorMessage(error) });
      },
    }),
    mutationCache: new MutationCache({
      onError(error, _variables, _context, mutation) {
        if (isExpected(error)) return;
        log.warn('A change failed', { error: errorMessage(error) });
        if (!mutation.meta?.showsFailure) showFailure(error);
      },
    }),
  });
}
