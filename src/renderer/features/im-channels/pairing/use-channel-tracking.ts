import { useCallback } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { ImChannelScreenEvent } from '#shared/tracking-events/im-channels.ts';

/** Returns a function that records an event of the screens. Losing one is harmless. */
export function useChannelTracking(): (event: ImChannelScreenEvent) => void {
  const { app } = useRpc();
  return useCallback((event) => void app.trackChannelEvent.mutate(event).catch(() => {}), [app]);
}
