import type { Dispose } from '#shared/async/disposable.ts';
import { getDesktopApi } from './desktop-api.ts';

const heartbeatMs = 30_000;
/** The main process takes one a second. */
const shortestIntervalMs = 1000;

/** Reports how fast the page reacts, once somebody collects that. Until then, nothing is measured. */
export function reportDesktopPerformance(desktopApi = getDesktopApi()): Dispose {
  let stop: Dispose | undefined;
  const unsubscribe = desktopApi.onDesktopPerformanceContext?.(() => {
    stop ??= measure(desktopApi);
  });
  return () => {
    unsubscribe?.();
    stop?.();
  };
}

function measure(desktopApi: ReturnType<typeof getDesktopApi>): Dispose {
  const report = (kind: 'ready' | 'heartbeat' | 'interaction', durationMs?: number): void => {
    const generation = desktopApi.getDesktopPerformanceContext?.();
    if (generation === undefined) return;
    desktopApi.reportDesktopPerformance?.({
      kind,
      generation,
      ...(durationMs !== undefined && { durationMs }),
    });
  };
  let slowestMs = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const observer = new PerformanceObserver((list) => {
    for (const entry of list.getEntries()) slowestMs = Math.max(slowestMs, entry.duration);
    timer ??= setTimeout(() => {
      report('interaction', slowestMs);
      slowestMs = 0;
      timer = undefined;
    }, shortestIntervalMs);
  });
  observer.observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit);
  const heartbeat = setInterval(() => report('heartbeat'), heartbeatMs);
  report('ready');
  const [paint] = performance.getEntriesByName('first-contentful-paint');
  if (paint) {
    const value = Math.round(paint.startTime);
    desktopApi.sendRumCustomEvent?.({ name: 'first_contentful_paint', group: 'webvitals', value });
  }
  return () => {
    observer.disconnect();
    clearTimeout(timer);
    clearInterval(heartbeat);
  };
}
