import { useInfiniteQuery } from '@tanstack/react-query';

interface MarketPage {
  /** Counts from 1. */
  currentPage: number;
  pageSize: number;
  totalSize: number;
}

interface MarketPagesOptions<Page> {
  /** The key of the procedure with its input. */
  queryKey: readonly unknown[];
  load: (page: number, signal: AbortSignal) => Promise<Page>;
}

/** Loads a market's list page by page. */
export function useMarketPages<Page extends MarketPage>({
  queryKey,
  load,
}: MarketPagesOptions<Page>) {
  return useInfiniteQuery({
    // A single page of the same list has another form, and needs another key.
    queryKey: [...queryKey, 'pages'],
    queryFn: ({ pageParam, signal }) => load(pageParam, signal),
    initialPageParam: 1,
    getNextPageParam: ({ currentPage, pageSize, totalSize }) =>
      currentPage * pageSize < totalSize ? currentPage + 1 : undefined,
  });
}
