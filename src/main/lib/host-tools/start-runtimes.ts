import { whenSidebarReady } from '#main/lib/data/sidebar/sidebar-ready.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { shellExecutionService } from './shell/service/shell-execution-service.ts';
import { downloadManager } from './runtimes/downloads/download-manager.ts';
import { getHostRuntimes } from './runtimes/host-runtimes.ts';
import {
  HostRuntimeInitialization,
  registerHostRuntimeInitialization,
} from './runtimes/initialization.ts';
import { withHostRuntimePaths } from './runtimes/runtime-path.ts';

/** Prepares Python and Node.js in the background, and lets commands wait for them. */
export function startHostRuntimes(
  readShellEnvironment: () => Promise<{ PATH?: string }>,
  { runtimes, shell } = { runtimes: getHostRuntimes(), shell: shellExecutionService },
): Dispose {
  downloadManager.init(() =>
    getShell()
      .windows.all()
      .filter(({ isClosed }) => !isClosed)
      .map(({ page }) => page),
  );
  const log = createCategoryLogger('HostRuntime');
  const initialization = new HostRuntimeInitialization({ runtimes, readShellEnvironment, log });
  void initialization.startHostRuntimeInitialization(whenSidebarReady());
  const disposals = [
    registerHostRuntimeInitialization(initialization),
    shell.useRuntimes(async ({ environment = 'local', signal }) => {
      const entries = await initialization.waitForHostRuntimeInitialization(environment, signal);
      return {
        managedPythonDirectory: runtimes.findManagedPythonDirectory(entries),
        extend: (variables) => withHostRuntimePaths(variables, entries),
      };
    }),
  ];
  return () => disposeAll(disposals);
}
