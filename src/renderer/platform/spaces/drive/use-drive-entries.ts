import { keepPreviousData, useInfiniteQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { errorCode } from '#shared/errors.ts';
import type { DriveEntry, DrivePage } from '#shared/spaces/drive.ts';
import type { BrowserDrivePlatform, OpenFolder } from './browser-drive-platform.ts';

/**
 * Returns the entries of a folder or, with a query, those of the whole drive whose names match. The list follows a folder that
 * another member moves, and `path` says where it is.
 */
export function useDriveEntries(
  platform: BrowserDrivePlatform,
  { folder, query }: { folder: OpenFolder; query: string },
) {
  const { drive } = platform;
  const list = useInfiniteQuery({
    queryKey: [...platform.queryKey, query ? { query } : { folder: folder.id ?? folder.path }],
    queryFn: async ({ pageParam }): Promise<DrivePage & { path: string }> =>
      query
        ? { ...(await drive.search(platform.context, query, pageParam)), path: folder.path }
        : listFolder(platform, folder, pageParam),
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
  const { isPending, error, refetch: retry } = list;
  const isGone = ['not_found', 'not_a_directory'].includes(errorCode(error) ?? '');
  const path = list.data?.pages[0]?.path ?? folder.path;
  return { entries, path, loadMore, isPending, error, isGone, retry };
}

async function listFolder(
  platform: BrowserDrivePlatform,
  folder: OpenFolder,
  cursor: string | undefined,
): Promise<DrivePage & { path: string }> {
  const list = async (path: string) => ({
    ...(await platform.drive.listPage(platform.context, path, cursor)),
    path,
  });
  try {
    return await list(folder.path);
  } catch (error) {
    if (errorCode(error) !== 'not_found') throw error;
    return list(await platform.locate(folder));
  }
}
