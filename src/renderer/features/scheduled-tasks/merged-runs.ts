import { useEffect, useState } from 'react';
import type { RunRow } from '#shared/scheduled-tasks/records.ts';

type Row = Pick<RunRow, 'runAt'>;

/** One of the lists that the run log merges. Without `pagination`, it is complete. */
export interface RunSource<Item extends Row = RunRow> {
  rows: readonly Item[];
  pagination?: {
    /** Identifies the source and its filter. */
    key: string;
    hasMore: boolean;
    /** The `runAt` of the oldest row loaded so far. */
    loadedThrough?: number;
    loading: boolean;
    loadMore: () => void;
  };
  error?: unknown;
}

export const runPageSize = 20;

/** Merges the sources, newest first, but only as far as no source can still deliver a row in between. */
export function mergePagedRunSources<Item extends Row>(
  sources: readonly RunSource<Item>[],
  limit: number,
) {
  const merged = sources.flatMap(({ rows }) => rows).toSorted((a, b) => b.runAt - a.runAt);
  const open = sources.filter(({ pagination, error }) => pagination?.hasMore && !error);
  const loadedThrough = ({ pagination }: RunSource<Item>): number =>
    pagination?.loadedThrough ?? Infinity;
  const cut = Math.max(...open.map(loadedThrough));
  const safe = merged.filter(({ runAt }) => runAt > cut);
  const boundary = merged[limit - 1]?.runAt ?? -Infinity;
  const needed =
    safe.length >= limit ? [] : open.filter((source) => loadedThrough(source) >= boundary);
  const hasMore = safe.length > limit || open.length > 0;
  return { rows: safe.slice(0, limit), hasMore, waiting: needed.length > 0, needed };
}

/** Shows the merged rows a page at a time. Attach `sentinel` after the last row to grow the list on scrolling. */
export function useMergedRunListPagination(sources: readonly RunSource[], enabled = true) {
  const keys = JSON.stringify(sources.map(({ pagination }) => pagination?.key));
  const [page, setPage] = useState({ keys, limit: runPageSize });
  const [element, sentinel] = useState<Element | null>(null);
  const limit = page.keys === keys ? page.limit : runPageSize;
  const { rows, hasMore, waiting, needed } = enabled
    ? mergePagedRunSources(sources, limit)
    : mergePagedRunSources(
        sources.map((source) => ({ rows: source.rows })),
        Infinity,
      );
  useEffect(() => {
    for (const { pagination } of needed) if (!pagination?.loading) pagination?.loadMore();
  });
  const canGrow = hasMore && !waiting && !sources.some(({ pagination }) => pagination?.loading);
  useEffect(() => {
    if (!element || !canGrow) return undefined;
    const observer = new IntersectionObserver(
      (entries) => {
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
        observer.disconnect();
        setPage({ keys, limit: limit + runPageSize });
      },
      { rootMargin: '200px' },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [element, canGrow, keys, limit]);
  return { rows, waiting, sentinel };
}
