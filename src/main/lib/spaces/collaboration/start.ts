import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { identitySwitchTasks } from '#main/auth/identity-switch/switch-tasks.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import type { Listen, ShellWindow } from '#platform/shell/api.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { type AsyncDispose, disposeAll } from '#shared/async/disposable.ts';
import { flushCollaborationMetrics } from './diagnostics/operation-metrics.ts';
import { registerCollaborationLifecycle } from './collaboration-lifecycle.ts';
import type { CollaborationRuntime } from './collaboration-runtime.ts';
import { followCollaborationRuntime, getCollaborationRuntime } from './current-runtime.ts';
import { OutboxStore } from './outbox/outbox-store.ts';

const flushTimeoutMs = 1000;

/** Goes on with messages to spaces that were not delivered. Everything else starts when a page shows a space. */
export function startCollaboration(): AsyncDispose {
  const accounts = getAuthManagerV2();
  const resume = (): void => {
    const { scope } = accounts.getLocalIdentityStatus();
    if (scope && new OutboxStore(scope.identityKey).hasUnsettled())
      getCollaborationRuntime().update();
  };
  let ended: Promise<void> | undefined;
  const stopRuntime = followCollaborationRuntime((runtime) => {
    const lifecycle = followApplication(runtime);
    return () => void (ended = lifecycle.dispose());
  });
  const stopListening = accounts.onLocalIdentityStatusChanged(resume);
  resume();
  return async () => {
    disposeAll([stopListening, stopRuntime]);
    await ended;
    await waitAtMost(flushTimeoutMs, flushCollaborationMetrics());
  };
}

function followApplication(runtime: CollaborationRuntime): { dispose(): Promise<void> } {
  const accounts = getAuthManagerV2();
  const { power, windows } = getShell();
  const identityRuntime: { stop?: () => Promise<void> } = {};
  const stopSwitching = identitySwitchTasks.register({
    count: () => 0,
    stop: async () => identityRuntime.stop?.(),
  });
  const onWindowOpened: Listen<ShellWindow> = (listener) => {
    for (const window of windows.all()) listener(window);
    return windows.onCreated(listener);
  };
  const stopWatching = accounts.onLocalIdentityStatusChanged(() => {
    // A switch to another identity that was broken off has ended the context of this one.
    if (!runtime.service.findContext()) runtime.update();
  });
  const lifecycle = registerCollaborationLifecycle({
    service: runtime,
    identityRuntime,
    onIdentityChanged(listener) {
      const stops = [
        onIdentityChanged(accounts, listener),
        accounts.onIdentityCalibrated(() => listener(undefined)),
      ];
      return () => disposeAll(stops);
    },
    onResumed: power.onResumed,
    onWindowOpened,
  });
  return {
    async dispose() {
      disposeAll([stopSwitching, stopWatching]);
      await lifecycle.dispose();
    },
  };
}
