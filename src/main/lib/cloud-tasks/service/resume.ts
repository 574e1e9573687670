import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { AttemptStore } from '../provider/attempt-store.ts';

/**
 * Goes on with undelivered messages. The tasks themselves belong to their identity, may have been started on another
 * computer, and need no application, so a change of the account here does not stop them.
 */
export function startCloudTasks(): Dispose {
  const accounts = getAuthManagerV2();
  const resume = (): void => {
    const { scope } = accounts.getLocalIdentityStatus();
    if (scope && !new AttemptStore(scope.identityKey).isEmpty())
      void import('./start.ts').then(({ getCloudTasks }) => getCloudTasks().resume());
  };
  resume();
  return accounts.onLocalIdentityStatusChanged(resume);
}
