import * as z from 'zod';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import type { Page, Screens, Sender } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import {
  type HoverRegion,
  hoverSubscriptionSchema,
  WINDOW_HOVER_REGION_IPC,
} from '#shared/desktop-api/window-requests.ts';

const observationIntervalMs = 120;
/** Returns where the page begins on the screen, below the window's title bar. */
const readPageOrigin =
  '[screenX + (outerWidth - innerWidth) / 2, screenY + outerHeight - innerHeight]';
const originSchema = z.tuple([z.number(), z.number()]);

interface Deps {
  ipc: Pick<DesktopApiIpc, 'on'>;
  screens: Pick<Screens, 'pointer'>;
  intervalMs?: number;
}

/** Tells pages whether the pointer is over a region, also while their window does not have the focus. */
export function registerWindowHoverRegionHandlers(deps: Deps = createDeps()): void {
  const subscriptions = new WeakMap<Page, Map<string, Dispose>>();
  const end = (page: Page, subscriptionId: string): void => {
    const ofPage = subscriptions.get(page);
    ofPage?.get(subscriptionId)?.();
    ofPage?.delete(subscriptionId);
  };

  deps.ipc.on(
    WINDOW_HOVER_REGION_IPC.subscribe,
    z.tuple([hoverSubscriptionSchema]),
    (from, { subscriptionId, region }) => {
      if (from.window.isClosed || !from.isCurrent) return;
      const { page } = from;
      end(page, subscriptionId);
      const ofPage = subscriptions.get(page) ?? new Map<string, Dispose>();
      subscriptions.set(page, ofPage);
      const notify = (hovered: boolean): void =>
        page.send(WINDOW_HOVER_REGION_IPC.changed, { subscriptionId, hovered });
      const stop = observeRegion(from, region, notify, deps, () => ofPage.delete(subscriptionId));
      ofPage.set(subscriptionId, stop);
    },
  );
  deps.ipc.on(WINDOW_HOVER_REGION_IPC.unsubscribe, z.tuple([z.string()]), ({ page }, id) =>
    end(page, id),
  );
}

/** Reports each change until it is stopped or the document has gone, in which case it calls `onEnded`. */
function observeRegion(
  from: Sender,
  region: HoverRegion,
  notify: (isHovered: boolean) => void,
  { screens, intervalMs = observationIntervalMs }: Deps,
  onEnded: () => void,
): Dispose {
  let wasHovered = false;
  let timer: NodeJS.Timeout | undefined;
  let isStopped = false;
  const observe = async (): Promise<void> => {
    const isHovered = await isPointerOver(from, region, screens).catch(() => false);
    if (isStopped) return;
    if (!from.isCurrent || from.window.isClosed) {
      onEnded();
      return;
    }
    if (isHovered !== wasHovered) notify(isHovered);
    wasHovered = isHovered;
    timer = setTimeout(() => void observe(), intervalMs).unref();
  };
  void observe();
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}

async function isPointerOver(
  { window, page }: Sender,
  { left, top, width, height }: HoverRegion,
  screens: Pick<Screens, 'pointer'>,
): Promise<boolean> {
  const pointer = window.isVisible ? await screens.pointer() : undefined;
  if (!pointer) return false;
  const [originX, originY] = originSchema.parse(await page.evaluate(readPageOrigin));
  const [x, y] = [pointer.x - originX - left, pointer.y - originY - top];
  return x >= 0 && x < width && y >= 0 && y < height;
}

function createDeps(): Deps {
  return { ipc: desktopApiIpc, screens: { pointer: () => getShell().screens.pointer() } };
}
