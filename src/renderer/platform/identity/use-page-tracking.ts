import { useCallback } from 'react';
import type { PageEvent } from '#shared/tracking-events/page-events.ts';
import { useRpc } from './page-context.ts';

/** Returns a function that reports what the user has done on a page. Nothing depends on whether it arrives. */
export function usePageTracking(): (event: PageEvent) => void {
  const rpc = useRpc();
  return useCallback((event) => void rpc.app.trackPageEvent.mutate(event).catch(() => {}), [rpc]);
}
