import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { Power } from '#platform/shell/api.ts';
import type { SpacePushService } from './space-push-service.ts';

interface Deps {
  power: Pick<Power, 'onResumed'>;
  /** Returns undefined until the account manager exists. */
  findAccounts: () => Pick<AuthManager, 'onIdentityCalibrated'> | undefined;
  pushes: Pick<SpacePushService, 'requestAlignment'>;
}

/** Returns the function that has the spaces read again after a sleep and for another account. It may be called repeatedly. */
export function createPushAlignmentWatch({ power, findAccounts, pushes }: Deps): () => void {
  let isWatchingPower = false;
  let isWatchingAccount = false;
  return function startSpacePushAlignmentWatch() {
    if (!isWatchingPower) {
      isWatchingPower = true;
      power.onResumed(() => pushes.requestAlignment('resume'));
    }
    if (isWatchingAccount) return;
    const accounts = findAccounts();
    if (!accounts) return;
    isWatchingAccount = true;
    accounts.onIdentityCalibrated(() => pushes.requestAlignment('account-switched'));
  };
}
