import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { endSpaceUploads } from '#renderer/platform/spaces/drive/use-space-uploads.ts';
import { useSpaceChanges } from '#renderer/platform/spaces/watch/use-collaboration.ts';
import { forgetPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import { useSpace, useSpaceKey } from './use-spaces.ts';

/** Follows an open space. Once the user no longer belongs to it, nothing of it stays on the page. */
export function useSpaceAccess(spaceId: string) {
  const [hasEnded, setHasEnded] = useState(false);
  const record = useSpace(spaceId, !hasEnded);
  const queryClient = useQueryClient();
  const session = usePageSession();
  const key = useSpaceKey(spaceId);
  useSpaceChanges(({ spaceId: changed, change }) => {
    if (changed === spaceId && change === 'removed') setHasEnded(true);
    // A removal may have happened while the page was not connected.
    else if (changed === null || (changed === spaceId && change !== 'files'))
      void queryClient.invalidateQueries({ queryKey: key });
  });
  const isUnknown = record.error instanceof SpaceApiError && record.error.status === 404;
  if (isUnknown && !hasEnded) setHasEnded(true);
  useEffect(() => {
    if (!hasEnded) return;
    endSpaceUploads(session, spaceId);
    forgetPanel(session.scope.identityKey, spaceId);
    queryClient.removeQueries({ predicate: ({ queryKey }) => namesSpace(queryKey, spaceId) });
  }, [hasEnded, queryClient, session, spaceId]);
  return {
    space: record.data,
    hasEnded,
    error: record.error,
    retry: () => void record.refetch(),
  };
}

/** Returns whether a cache key names the space, at any depth. */
function namesSpace(key: readonly unknown[], spaceId: string): boolean {
  return JSON.stringify(key).includes(spaceId);
}
