import * as z from 'zod';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { DesktopPerformanceMonitor } from '#main/lib/desktop/window-services/performance.ts';
import type { Windows } from '#platform/shell/api.ts';
import { DESKTOP_PERFORMANCE_IPC } from '#shared/desktop-api/channels.ts';
import {
  getDesktopPerformanceWorker,
  onDesktopPerformanceWorkerStarted,
} from '#main/lib/observability/usage/performance/current-worker.ts';
import { desktopPerformanceReportSchema } from '#shared/desktop-api/window-services.ts';

interface Deps {
  ipc: Pick<DesktopApiIpc, 'on'>;
  windows: Pick<Windows, 'onCreated'>;
  monitor: DesktopPerformanceMonitor;
}

/** Passes the pages' reports about how fast they react to the performance monitor. */
export function registerDesktopPerformanceHandlers(deps: Deps = createDeps()): void {
  const { ipc, windows, monitor } = deps;
  windows.onCreated((window) => monitor.attachDesktopPerformanceWindow(window));
  ipc.on(DESKTOP_PERFORMANCE_IPC.requestContext, z.tuple([]), ({ page, isCurrent }) => {
    const context = monitor.getContext(page.id);
    if (context !== undefined && isCurrent) page.send(DESKTOP_PERFORMANCE_IPC.context, context);
  });
  // The windows that are open have asked in vain.
  onDesktopPerformanceWorkerStarted(() => {
    for (const { page } of monitor.windows) {
      page.send(DESKTOP_PERFORMANCE_IPC.context, monitor.getContext(page.id));
    }
  });
  ipc.on(
    DESKTOP_PERFORMANCE_IPC.report,
    z.tuple([desktopPerformanceReportSchema]),
    ({ page }, report) => monitor.receiveDesktopPerformanceReport(page.id, report),
  );
}

function createDeps(): Deps {
  const monitor = new DesktopPerformanceMonitor({ getWorker: getDesktopPerformanceWorker });
  return { ipc: desktopApiIpc, windows: getShell().windows, monitor };
}
