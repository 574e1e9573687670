import type { Dispose } from '#shared/async/disposable.ts';

/** Runs `work` when the page has shown its first content and has time for it, unless disposed before. */
export function afterFirstDrawing(work: () => void): Dispose {
  let idle: number | undefined;
  const observer = new PerformanceObserver((list) => {
    if (list.getEntriesByName('first-contentful-paint').length === 0) return;
    observer.disconnect();
    idle = requestIdleCallback(work);
  });
  observer.observe({ type: 'paint', buffered: true });
  return () => {
    observer.disconnect();
    if (idle !== undefined) cancelIdleCallback(idle);
  };
}
