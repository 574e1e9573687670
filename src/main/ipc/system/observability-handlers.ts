import * as z from 'zod';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getUserMonitoring, type UserMonitoring } from '#main/lib/observability/user-monitoring.ts';
import {
  customMonitoringEventSchema,
  renderCrashSchema,
} from '#shared/desktop-api/system-requests.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  ipc: Pick<DesktopApiIpc, 'on'>;
  monitoring: () => UserMonitoring;
  log: CategoryLogger;
}

/** Passes the crashes and events that pages report to the monitoring service. A page never hears of a failure. */
export function registerObservabilityHandlers(deps: Deps = createDeps()): void {
  const { ipc, monitoring, log } = deps;
  const anything = z.tuple([z.unknown()]);
  const deliver = async (
    send: () => void | Promise<void>,
    failure: string,
    facts?: object,
  ): Promise<void> => {
    try {
      await send();
    } catch (error) {
      log.error(failure, { ...facts, error: errorMessage(error) });
    }
  };
  ipc.on('observability:report-react-crash', anything, (_from, value) => {
    const { data: crash } = renderCrashSchema.safeParse(value);
    if (!crash) {
      log.warn('Discarded malformed react crash payload');
      return;
    }
    void deliver(() => monitoring().captureRenderCrash(crash), 'Failed to capture react crash');
  });
  ipc.on('observability:rum-send-custom', anything, (_from, value) => {
    const { data: event } = customMonitoringEventSchema.safeParse(value);
    if (!event) {
      log.warn('Discarded malformed rum custom event payload');
      return;
    }
    const { name, properties = {}, ...rest } = event;
    void deliver(
      () => monitoring().sendCustomBusinessEvent(name, properties, rest),
      'Failed to send rum custom event',
      { name },
    );
  });
}

function createDeps(): Deps {
  return {
    ipc: desktopApiIpc,
    monitoring: getUserMonitoring,
    log: createCategoryLogger('Observability'),
  };
}
