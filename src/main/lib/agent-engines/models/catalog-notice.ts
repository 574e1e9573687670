import type { Windows } from '#platform/shell/api.ts';
import type { DesktopEvents, ModelCatalogRefreshed } from '#shared/desktop-api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const MODEL_CATALOG_REFRESHED_CHANNEL = 'model-catalog:refreshed' satisfies keyof DesktopEvents;

/** Tells every window to read the model list again. Never throws. */
export function broadcastModelCatalogRefreshed(
  modelCount: number,
  { listWindows, log }: { listWindows: Windows['all']; log: CategoryLogger },
): void {
  const notice: ModelCatalogRefreshed = { timestamp: Date.now(), modelCount };
  const warn = (what: string, error: unknown): void =>
    log.warn(`Model catalog refresh ${what} failed (non-fatal)`, { error: errorMessage(error) });
  try {
    let windowCount = 0;
    for (const window of listWindows().filter(({ isClosed }) => !isClosed)) {
      try {
        window.page.send(MODEL_CATALOG_REFRESHED_CHANNEL, notice);
        windowCount += 1;
      } catch (error) {
        warn('broadcast to window', error);
      }
    }
    log.info('Model catalog refresh broadcast completed', { modelCount, windowCount });
  } catch (error) {
    warn('broadcast', error);
  }
}
