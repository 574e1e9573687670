import { useCallback } from 'react';
import { errorMessage } from '#shared/errors.ts';
import type { MarketEvent } from '#shared/tracking-events/markets.ts';
import { useRpc } from '../identity/page-context.ts';

/** Returns a function that records an event of a market. Losing one is harmless. */
export function useMarketTracking(): (event: MarketEvent) => void {
  const { app } = useRpc();
  return useCallback((event) => void app.trackMarketEvent.mutate(event).catch(() => {}), [app]);
}

/** Returns an error's text at a length that events may have. */
export function trackedError(error: unknown): string {
  return errorMessage(error).slice(0, 500);
}
