import { keepPreviousData, useInfiniteQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { DriveEntry } from '#shared/spaces/drive.ts';
import type { BrowserDrivePlatform } from './browser-drive-platform.ts';

/** Returns the entries of a directory or, with a query, those of the whole drive whose names match. */
export function useDriveEntries(
  platform: BrowserDrivePlatform,
  { directory, query }: { directory: string; query: string },
) {
  const { drive } = platform;
  const list = useInfiniteQuery({
    queryKey: [...platform.queryKey, query ? { query } : { directory }],
    queryFn: ({ pageParam }) =>
      query
        ? drive.search(platform.context, query, pageParam)
        : drive.listPage(platform.context, directory, pageParam),
    initialPageParam: undefined as string | undefined,
    getNextPageParam: ({ next_cursor: next }) => next ?? undefined,
    // The matches of the last word stay until those of the next one are there.
    placeholderData: query ? keepPreviousData : undefined,
    // Changes that happened while the list was closed were not announced to it.
    refetchOnMount: 'always',
  });
  const entries = useMemo(
    (): readonly DriveEntry[] => list.data?.pages.flatMap(({ items }) => items) ?? [],
    [list.data],
  );
  const loadMore = (): void => {
    if (list.hasNextPage && !list.isFetching) void list.fetchNextPage();
  };
  return { entries, loadMore, isPending: list.isPending, error: list.error, retry: list.refetch };
}
