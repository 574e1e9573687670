import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { identitySwitchTasks } from '#main/auth/identity-switch/switch-tasks.ts';
import { getBackgroundTasks } from '#main/lib/agent-engines/engines.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AttemptStore } from '../provider/attempt-store.ts';

/** Goes on with undelivered messages, and keeps tasks from running on after a change of the account. */
export function startCloudTasks(): Dispose {
  const accounts = getAuthManagerV2();
  const resume = (): void => {
    const { scope } = accounts.getLocalIdentityStatus();
    if (scope && !new AttemptStore(scope.identityKey).isEmpty())
      void import('./start.ts').then(({ getCloudTasks }) => getCloudTasks().resume());
  };
  const disposals = [
    accounts.onLocalIdentityStatusChanged(resume),
    identitySwitchTasks.register({
      count: countRunningTasks,
      async stop() {
        if ((await countRunningTasks()) > 0) await getBackgroundTasks().stopAll();
      },
    }),
  ];
  resume();
  return () => disposeAll(disposals);
}

/** Services that do not answer run nothing. */
async function countRunningTasks(): Promise<number> {
  const status = await getBackgroundTasks()
    .getStatus()
    .catch(() => undefined);
  return status?.runningTasks ?? 0;
}
