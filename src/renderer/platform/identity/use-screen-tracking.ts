import { useCallback } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';

type ScreenEvent = Parameters<RpcApi['auth']['trackScreenEvent']['mutate']>[0];

/** Returns a function that records an event. A lost event is not worth telling the user about. */
export function useScreenTracking(): (event: ScreenEvent) => void {
  const rpc = useRpc();
  return useCallback(
    (event) => void rpc.auth.trackScreenEvent.mutate(event).catch(() => {}),
    [rpc],
  );
}
