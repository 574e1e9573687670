import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';

/** Offers the widget tools until disposed. If they fail to load, the agent works without them. */
export async function initWidgetTools(): Promise<Dispose> {
  try {
    const tools = await import('#main/lib/host-tools/widgets/widget-tools.ts');
    tools.registerWidgetTools();
    return tools.unregisterWidgetTools;
  } catch (error) {
    const log = createCategoryLogger('WidgetTools');
    log.error('Widget tools registration failed', { error: errorMessage(error) });
    return () => {};
  }
}
