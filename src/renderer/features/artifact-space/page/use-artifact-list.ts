import { keepPreviousData, useInfiniteQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { compareArtifacts } from '#shared/artifact-space/list-rules.ts';
import type {
  ArtifactItem,
  ArtifactItemPage,
  ListRequestInput,
} from '#shared/artifact-space/records.ts';
import { artifactReadAuthState, subscribeArtifactFeed } from './feed.ts';
import { ArtifactPresetProvisioner } from './preset-provisioner.ts';
import type { ArtifactSpaceAPI } from './space-api.ts';
import { useArtifactSpace } from './space-context.ts';

/** Merges sorted lists. It stops at the end of one that has more pages, whose next item could come next. */
export function mergeArtifactPages(
  sources: ArtifactItemPage[][],
  request: ListRequestInput,
): ArtifactItem[] {
  const compare = (a: ArtifactItem, b: ArtifactItem) => compareArtifacts(a, b, request);
  const limits = sources.flatMap(
    (pages) => (pages.at(-1)?.nextCursor && pages.at(-1)?.items.at(-1)) || [],
  );
  const unique = new Map(
    sources.flat().flatMap(({ items }) => items.map((item) => [item.id, item] as const)),
  );
  return [...unique.values()]
    .filter((item) => limits.every((limit) => compare(item, limit) <= 0))
    .sort(compare);
}

/** Returns a function that loads both lists again. */
export function useReloadLists(): () => Promise<unknown> {
  const { listLocal, listCloud } = useArtifactSpace().procedures;
  const queryClient = useQueryClient();
  return () =>
    Promise.all(
      [listLocal, listCloud].map((list) => queryClient.invalidateQueries(list.queryFilter())),
    );
}

/** Returns the local and cloud artifacts as one list that follows their changes. `request` must be stable. */
export function useArtifactList(request: ListRequestInput) {
  const api = useArtifactSpace();
  const local = usePages(api.procedures.listLocal, request);
  const cloud = usePages(api.procedures.listCloud, request);
  const reload = useReloadLists();
  useLiveUpdates(api);
  useBackgroundScan(api, local.isFetchedAfterMount);
  // Cloud files that could not be loaded again may not match the request any more.
  const cloudPages = cloud.isError ? undefined : cloud.data?.pages;
  const items = useMemo(
    () => mergeArtifactPages([local.data?.pages ?? [], cloudPages ?? []], request),
    [local.data, cloudPages, request],
  );
  const state = {
    cloudAvailable: cloud.isPending ? undefined : cloud.isSuccess,
    loading: local.isPending || (items.length === 0 && cloud.isPending),
    refreshing: local.isRefetching || cloud.isRefetching,
    loadingMore: local.isFetchingNextPage || cloud.isFetchingNextPage,
    error: local.error,
    cloudError: cloud.error,
    authPending: artifactReadAuthState(local.error ?? cloud.error) === 'recovering',
  };

  const [provisioner] = useState(
    () =>
      new ArtifactPresetProvisioner({
        isCurrent: api.isCurrent,
        ensurePresets: () => api.procedures.ensurePresets.mutate(),
        refresh: reload,
      }),
  );
  useEffect(() => provisioner.activate(), [provisioner]);
  useEffect(() => provisioner.update(state, true));

  const loadMore = (): void => {
    for (const list of [local, cloud])
      if (list.hasNextPage && !list.isFetching) void list.fetchNextPage();
  };
  return { ...state, items, loadMore };
}

function usePages(
  list: ArtifactSpaceAPI['procedures']['listLocal' | 'listCloud'],
  request: ListRequestInput,
) {
  return useInfiniteQuery({
    queryKey: list.queryKey({ request }),
    queryFn: ({ pageParam, signal }) => list.query({ request, cursor: pageParam }, { signal }),
    initialPageParam: undefined as string | undefined,
    getNextPageParam: (page: ArtifactItemPage) => page.nextCursor,
    placeholderData: keepPreviousData,
    // Changes that happened while the page was closed were not announced to it.
    refetchOnMount: 'always',
    staleTime: 0,
    retry: false,
  });
}

function useLiveUpdates({ procedures }: ArtifactSpaceAPI): void {
  const queryClient = useQueryClient();
  const onChange = useEffectEvent((reason: string) => {
    const queries = {
      local: procedures.listLocal,
      cloud: procedures.listCloud,
      uploads: procedures.listUploads,
    };
    for (const [name, query] of Object.entries(queries)) {
      if (reason === name || reason === 'auth_ready')
        void queryClient.invalidateQueries(query.queryFilter());
    }
  });
  useEffect(
    () =>
      subscribeArtifactFeed(
        (handlers) => procedures.onChanged.subscribe(undefined, handlers),
        (reason) => onChange(reason),
        true,
      ),
    [procedures],
  );
}

/** Looks for files that other programs have changed. It waits for the first list, so that it cannot slow it down. */
function useBackgroundScan({ procedures }: ArtifactSpaceAPI, isListShown: boolean): void {
  useEffect(() => {
    if (!isListShown) return undefined;
    // If the scan fails, the stored index stays in use.
    const timer = setTimeout(
      () => void procedures.refreshLocal.mutate({ force: false }).catch(() => {}),
      500,
    );
    return () => clearTimeout(timer);
  }, [procedures, isListShown]);
}
