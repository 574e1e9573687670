import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { spaceListKey } from '#renderer/platform/spaces/connectors/list-load-timings.ts';
import { showSpaceFailure } from '#renderer/platform/spaces/failure-text.ts';
import { useSpaceRequest } from '#renderer/platform/spaces/use-space-request.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import { createSpaceClient, type SpaceClient } from './space-client.ts';

export function useSpaceClient(): SpaceClient {
  const request = useSpaceRequest();
  const scope = useSpaceScope();
  return useMemo(() => createSpaceClient(request, scope), [request, scope]);
}

export function useSpaceList() {
  const client = useSpaceClient();
  return useQuery({
    queryKey: spaceListKey(useSpaceScope()),
    queryFn: ({ signal }) => client.list(signal),
    refetchOnMount: 'always',
  });
}

/** Returns the prefix of the keys under which pages cache what they know of a space. */
export function useSpaceKey(spaceId: string): readonly unknown[] {
  return ['collaboration-space', 'server', useSpaceScope(), 'space', spaceId];
}

export function useSpace(spaceId: string, enabled = true) {
  const client = useSpaceClient();
  return useQuery({
    enabled,
    queryKey: [...useSpaceKey(spaceId), 'record'],
    queryFn: ({ signal }) => client.get(spaceId, signal),
    refetchOnMount: 'always',
  });
}

export function useSpaceMembers(spaceId: string) {
  const client = useSpaceClient();
  return useQuery({
    queryKey: [...useSpaceKey(spaceId), 'members'],
    queryFn: ({ signal }) => client.listMembers(spaceId, signal),
    refetchOnMount: 'always',
  });
}

/** Runs a change of the spaces or their members, and reads them again. The caller of a dialog shows a failure there. */
export function useSpacesChange<Input = void>(
  change: (input: Input) => Promise<unknown>,
  { showsFailure = false } = {},
) {
  const queryClient = useQueryClient();
  const scope = useSpaceScope();
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: change,
    onError(error) {
      if (!showsFailure) showSpaceFailure(error);
    },
    onSettled: () =>
      queryClient.invalidateQueries({ queryKey: ['collaboration-space', 'server', scope] }),
  });
}
