import type { Dispose } from '#shared/async/disposable.ts';
import { startScreenReplaced } from './start-screen.ts';

/** Runs `work` when the page's own code has shown something and has time for it, unless disposed before. */
export function afterFirstDrawing(work: () => void): Dispose {
  let idle: number | undefined;
  let isDisposed = false;
  const observer = new PerformanceObserver((list) => {
    if (list.getEntriesByName('first-contentful-paint').length === 0) return;
    observer.disconnect();
    void startScreenReplaced.then(() => {
      if (isDisposed) return;
      idle = requestIdleCallback(() => {
        performance.mark('first-drawing');
        work();
      });
    });
  });
  observer.observe({ type: 'paint', buffered: true });
  return () => {
    isDisposed = true;
    observer.disconnect();
    if (idle !== undefined) cancelIdleCallback(idle);
  };
}
