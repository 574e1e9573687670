import type { Page } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { parseNuvikWorkAppViewUrl } from '#shared/embedded-apps/app-view-url.ts';

export type ViewOwnerEnd = { type: 'navigation' } | { type: 'renderer-gone' };

type OwnerPage = Pick<Page, 'onNavigated' | 'onCrashed' | 'onFrameNavigated'>;

interface Owner {
  readonly page: OwnerPage;
  readonly isClosed: boolean;
  readonly onClosed: (listener: () => void) => Dispose;
}

/**
 * Reports once when the page that shows an app's view has gone, or only its frame with the given route. The returned
 * function stops observing without a report.
 */
export function observeViewEventOwner(
  owner: Owner | undefined,
  onEnd: (end: ViewOwnerEnd) => void,
  routeId?: string,
): Dispose {
  if (!owner || owner.isClosed) {
    queueMicrotask(() => onEnd({ type: 'renderer-gone' }));
    return () => {};
  }
  const { page } = owner;
  const listeners: Dispose[] = [];
  const stop = (): void => disposeAll(listeners.splice(0));
  const end = (type: ViewOwnerEnd['type']) => (): void => {
    stop();
    onEnd({ type });
  };
  listeners.push(
    owner.onClosed(end('renderer-gone')),
    page.onCrashed(end('renderer-gone')),
    page.onNavigated(end('navigation')),
  );
  if (routeId !== undefined) {
    const endNavigation = end('navigation');
    const stopFrames = page.onFrameNavigated(({ previousAddress }) => {
      if (parseNuvikWorkAppViewUrl(previousAddress)?.routeId === routeId) endNavigation();
    });
    listeners.push(stopFrames);
  }
  return stop;
}
