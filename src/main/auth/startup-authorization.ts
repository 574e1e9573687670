import type { Dispose } from '#shared/async/disposable.ts';
import { getAuthManagerV2 } from './accounts.ts';

interface Accounts {
  getLocalIdentityStatus(): { scope?: object };
  onLocalIdentityStatusChanged(listener: () => void): Dispose;
}

/** Returns whether background work may start on the user's behalf, which requires an active identity. */
export function isStartupAuthorizationSatisfied(accounts: Accounts = getAuthManagerV2()): boolean {
  return accounts.getLocalIdentityStatus().scope !== undefined;
}

/** Resolves once the start-up authorization is satisfied, which may be never. */
export async function waitForStartupAuthorization(
  accounts: Accounts = getAuthManagerV2(),
): Promise<void> {
  if (isStartupAuthorizationSatisfied(accounts)) return;
  await new Promise<void>((resolve) => {
    const stop = accounts.onLocalIdentityStatusChanged(() => {
      if (!isStartupAuthorizationSatisfied(accounts)) return;
      stop();
      resolve();
    });
  });
}
