import { useMemo } from 'react';
import { createSpaceApiClient, type SpaceRequester } from '#shared/spaces/space-client.ts';
import type { SpaceResponse, SpaceRouteRequest } from '#shared/spaces/route-request.ts';
import { useRpc } from '../identity/page-context.ts';

/** Has the main process send a request to the space service. */
export type SpaceRequest = (
  request: SpaceRouteRequest,
  signal?: AbortSignal,
) => Promise<SpaceResponse>;

/** Returns the function through which pages reach the space service. It works for the signed-in identity only. */
export function useSpaceRequest(): SpaceRequest {
  const { collaborationSpace } = useRpc();
  return useMemo(
    () => (request, signal) => collaborationSpace.request.mutate(request, { signal }),
    [collaborationSpace],
  );
}

/** Adapts `request` to the checked client. A repeated creation with the same key has no further effect. */
export function toSpaceRequester(request: SpaceRequest, idempotencyKey?: string): SpaceRequester {
  return (scope, { signal, ...message }) =>
    request(
      { service: 'space', scope, ...message, ...(idempotencyKey && { idempotencyKey }) },
      signal,
    );
}

export function useSpaceApiClient() {
  const request = useSpaceRequest();
  return useMemo(() => createSpaceApiClient(toSpaceRequester(request)), [request]);
}
