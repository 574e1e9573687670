import { useMemo } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useSpaceApiClient } from '../use-space-request.ts';
import { createSpaceSourceApi } from './source-api.ts';
import type { SpaceSource, SpaceSourceApi } from './source-records.ts';

export function useSourceApi(source: SpaceSource): SpaceSourceApi {
  const client = useSpaceApiClient();
  const { collaborationSpace } = useRpc();
  return useMemo(
    () =>
      createSpaceSourceApi(source, {
        client,
        tambloConnection: (request, signal) =>
          collaborationSpace.tambloConnection.query(request, { signal }),
      }),
    [source, client, collaborationSpace],
  );
}
