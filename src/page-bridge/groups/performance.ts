import type { Dispose } from '#shared/async/disposable.ts';
import { DESKTOP_PERFORMANCE_IPC } from '#shared/desktop-api/channels.ts';
import type { DesktopPerformanceReport } from '#shared/desktop-api/window-services.ts';
import type { Bridge } from '../bridge.ts';

/** Both sizes are in bytes. */
interface HeapStatistics {
  usedJSHeapSize: number;
  jsHeapSizeLimit: number;
}

/** Returns undefined in browsers that do not offer heap statistics. */
function readHeapStatistics(): HeapStatistics | undefined {
  return (performance as { memory?: HeapStatistics }).memory;
}

export function createDesktopPerformanceApi(bridge: Bridge, readHeap = readHeapStatistics) {
  const listeners = new Set<() => void>();
  let context: number | undefined;
  let unsubscribe: Dispose | undefined;

  const receiveContext = (value: unknown): void => {
    if (typeof value !== 'number' || !Number.isSafeInteger(value)) return;
    if (value < 0 || value === context) return;
    context = value;
    for (const listener of listeners) ignoreFailure(listener);
  };

  return {
    getDesktopPerformanceContext: () => context,

    /** All listeners share one subscription. The context is forgotten when the last one is removed. */
    onDesktopPerformanceContext(listener: () => void): Dispose {
      if (!unsubscribe) {
        unsubscribe = bridge.event(DESKTOP_PERFORMANCE_IPC.context)(receiveContext);
        bridge.message(DESKTOP_PERFORMANCE_IPC.requestContext)();
      }
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
        if (listeners.size > 0) return;
        unsubscribe?.();
        unsubscribe = undefined;
        context = undefined;
      };
    },

    reportDesktopPerformance(report: DesktopPerformanceReport): void {
      const heap = ignoreFailure(readHeap);
      const sizes = heap && { heapUsed: heap.usedJSHeapSize, heapLimit: heap.jsHeapSizeLimit };
      ignoreFailure(() => bridge.message(DESKTOP_PERFORMANCE_IPC.report)({ ...report, ...sizes }));
    },
  };
}

/** Measuring must never break the page that is measured. */
function ignoreFailure<Result>(work: () => Result): Result | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
