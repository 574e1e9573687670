import { disposeAll } from '#shared/async/disposable.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { serviceRegistry } from '#main/lib/system/lifecycle/service-registry.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { restartApplication } from '../relaunch.ts';
import { getShell } from '../shell.ts';
import { windowManager } from '../window-manager.ts';
import type { GpuRecoveryReason } from '../gpu/gpu-runtime.ts';
import type { WindowsGpuConfigService } from '../gpu/gpu-config-service.ts';

/**
 * Opens the main window. On Windows, the next launch learns from its start whether it may use the graphics adapter.
 */
export async function openObservedMainWindow(open: () => Promise<ShellWindow>): Promise<void> {
  const runtime = process.platform === 'win32' ? await startGpuRuntime() : undefined;
  const attempt = runtime?.beginMainWindowAttempt();
  const window = await open();
  if (!runtime) return;
  const { observeGpuWindow } = await import('../gpu/observed-window.ts');
  attempt?.attach(observeGpuWindow(window));
  void runtime.collectDevicesOnce();
}

/** Returns undefined after a failure, which must not keep the window from opening. */
async function startGpuRuntime() {
  const log = createCategoryLogger('Gpu');
  try {
    const { prepareWindowsGpuStartup } = await import('../gpu/gpu-startup.ts');
    const { WindowsGpuRuntime } = await import('../gpu/gpu-runtime.ts');
    const { app, power } = getShell();
    const startup = prepareWindowsGpuStartup();
    const runtime = new WindowsGpuRuntime({
      startup,
      log: (message, data) => log.info(message, data),
      isQuitting: () => windowManager.isAppQuitting(),
      readGpuInfo: () => app.graphicsAdapters(),
      requestRecovery: (reason, id) => void restartWithSoftware(reason, id, startup.store, log),
    });
    const disposals = [
      app.onGpuFailed(() => runtime.onChildProcessGone({ type: 'GPU', reason: 'crashed' })),
      power.onSuspending(() => runtime.setSystemPause('sleep', true)),
      power.onResumed(() => runtime.setSystemPause('sleep', false)),
      () => runtime.dispose(),
    ];
    serviceRegistry.register('gpuRuntime', {
      dispose: () => disposeAll(disposals),
    });
    return runtime;
  } catch (error) {
    log.warn('Failed to start the GPU runtime', { error: errorMessage(error) });
    return undefined;
  }
}

/** Restarts with software rendering, unless the user keeps the application open. */
async function restartWithSoftware(
  reason: GpuRecoveryReason,
  id: string,
  store: WindowsGpuConfigService,
  log: CategoryLogger,
): Promise<void> {
  const markSubmitted = (): void => {
    try {
      store.updateStateSync(({ recoveryRequest: request, ...state }) => ({
        ...state,
        ...(request && { recoveryRequest: { ...request, submitted: request.id === id } }),
      }));
    } catch (error) {
      log.warn('Failed to store the GPU state', { error: errorMessage(error) });
    }
  };
  try {
    if (reason === 'gpu-process-failure') await waitForWindow();
    await restartApplication('gpu-recovery', ['--disable-gpu'], markSubmitted);
  } catch (error) {
    log.warn('Failed to restart with software rendering', { error: errorMessage(error) });
  }
}

/** The question about running tasks needs a page, and the browser has just lost all of them. */
function waitForWindow(): Promise<void> {
  const page = windowManager.getMainWindow()?.page;
  if (!page?.isLoading) return Promise.resolve();
  return new Promise((resolve) => {
    const stop = page.onLoaded(() => {
      stop();
      resolve();
    });
  });
}
