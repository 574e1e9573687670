import type { Listen, ShellWindow } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';

/** The service that keeps shared work in step with the user's other devices. */
interface CollaborationService {
  /** Reconnects, or disconnects if nobody is signed in. Reports its own failures. */
  reconcile(): void;
  attachWindow(window: ShellWindow): Dispose;
  stopIdentityRuntime(): Promise<void>;
  dispose(): Promise<void>;
}

interface Deps {
  service: CollaborationService;
  /** Holds the operation with which a sign-out stops the identity's collaboration. */
  identityRuntime: { stop?: () => Promise<void> };
  onIdentityChanged: Listen<unknown>;
  onResumed: Listen<unknown>;
  onWindowOpened: Listen<ShellWindow>;
}

/** Drives the collaboration service from sign-ins, wake-ups and windows. `dispose` may be called repeatedly. */
export function registerCollaborationLifecycle(deps: Deps): { dispose(): Promise<void> } {
  const { service, identityRuntime } = deps;
  const windowReleases = new Set<Dispose>();
  let deferredJob: NodeJS.Immediate | undefined;
  let isDisposed = false;

  // Deferred, so that the events of one wake-up or sign-in cause a single reconnection.
  const scheduleReconcile = (): void => {
    clearImmediate(deferredJob);
    deferredJob = setImmediate(() => service.reconcile());
  };
  const attachWindow = (window: ShellWindow): void => {
    const detach = service.attachWindow(window);
    const release = (): void => {
      windowReleases.delete(release);
      stopWatching();
      detach();
    };
    const stopWatching = window.onClosed(release);
    windowReleases.add(release);
  };
  const stop = (): Promise<void> => service.stopIdentityRuntime();
  identityRuntime.stop = stop;
  const subscriptions = [
    deps.onIdentityChanged(scheduleReconcile),
    deps.onResumed(scheduleReconcile),
    deps.onWindowOpened(attachWindow),
  ];

  return {
    async dispose() {
      if (isDisposed) return;
      isDisposed = true;
      clearImmediate(deferredJob);
      if (identityRuntime.stop === stop) delete identityRuntime.stop;
      disposeAll([...subscriptions, ...windowReleases]);
      await service.dispose();
    },
  };
}
