import type { ShellWindow } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { GpuWindowState, ObservedGpuWindow } from './gpu-runtime.ts';

const drawsFrame = 'new Promise((done) => requestAnimationFrame(() => done(true)))';

/** Reports how the start of a window goes. A crashed page is unresponsive until it has loaded again. */
export function observeGpuWindow(
  window: Pick<ShellWindow, 'isVisible' | 'onBoundsChanged' | 'onClosed' | 'onFocusChanged'> & {
    page: Pick<ShellWindow['page'], 'evaluate' | 'isLoading' | 'onCrashed' | 'onLoaded'>;
  },
): ObservedGpuWindow {
  const { page } = window;
  return {
    observe(listener: (state: GpuWindowState) => void): Dispose {
      let isStopped = false;
      const onLoaded = (): void => {
        listener({ hasLoaded: true, isUnresponsive: false });
        page.evaluate(drawsFrame).then(
          () => isStopped || listener({ isReady: true }),
          // The page was reloaded or closed in the meantime, which has its own event.
          () => {},
        );
      };
      const reportVisibility = (): void => listener({ isPaused: !window.isVisible });
      const disposals = [
        page.onLoaded(onLoaded),
        page.onCrashed(() => listener({ isReady: false, isUnresponsive: true })),
        window.onBoundsChanged(reportVisibility),
        window.onFocusChanged(reportVisibility),
        window.onClosed(() => listener({ hasClosed: true })),
      ];
      reportVisibility();
      if (!page.isLoading) onLoaded();
      return () => {
        isStopped = true;
        disposeAll(disposals);
      };
    },
  };
}
