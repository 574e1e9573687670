import { errorMessage } from '#shared/errors.ts';
import { getDesktopApi } from './desktop-api.ts';

const maxReports = 20;

/** Counts how often each error has occurred in this document. */
const counts = new Map<string, number>();
let reports = 0;

/** Reports an error that has unmounted a part of the page, once for each kind. */
export function reportRenderCrash(
  error: unknown,
  { boundaryName, componentStack }: { boundaryName: string; componentStack?: string | null },
): void {
  const message = errorMessage(error);
  const kind = `${boundaryName}\n${message}`;
  const dedupeCount = (counts.get(kind) ?? 0) + 1;
  counts.set(kind, dedupeCount);
  if (dedupeCount > 1 || reports >= maxReports) return;
  reports += 1;
  getDesktopApi().reportReactCrash?.({
    message,
    boundaryName,
    localEventId: crypto.randomUUID().replaceAll('-', ''),
    windowName: location.pathname,
    isStartupCrash: performance.getEntriesByName('first-drawing').length === 0,
    dedupeCount,
    capReached: reports === maxReports,
    stack: error instanceof Error ? error.stack : undefined,
    componentStack: componentStack ?? undefined,
    url: location.href,
  });
}
