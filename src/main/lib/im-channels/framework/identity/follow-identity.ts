import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { IdentityConnectorLifecycle } from './connector-lifecycle.ts';

const firstRetryMs = 1000;
const longestRetryMs = 60_000;

interface Deps {
  accounts: Pick<AuthManager, 'getLocalIdentityStatus' | 'onLocalIdentityStatusChanged'>;
  lifecycle: Pick<IdentityConnectorLifecycle, 'update'>;
  /** Called when the identity goes on after its sign-in has recovered. */
  onResumed: () => void;
  log: CategoryLogger;
}

/** Hands the lifecycle each identity that becomes active, until disposed. A change that fails is tried again. */
export function followIdentity({ accounts, lifecycle, onResumed, log }: Deps): Dispose {
  let followed: LocalIdentityScope | null = null;
  let isPaused = false;
  let retry: NodeJS.Timeout | undefined;

  const change = (scope: LocalIdentityScope | null, retryMs = firstRetryMs): void => {
    clearTimeout(retry);
    lifecycle.update(scope).catch((error: unknown) => {
      if (followed !== scope) return;
      log.error('Failed to change the identity of the channels', { error: errorMessage(error) });
      const again = (): void => change(scope, Math.min(retryMs * 2, longestRetryMs));
      retry = setTimeout(again, retryMs).unref();
    });
  };
  const follow = (): void => {
    const { scope, pausedScope } = accounts.getLocalIdentityStatus();
    const known = scope ?? pausedScope;
    // While the sign-in recovers, the connections stay, and messages wait.
    if (known && followed && isSameIdentityScope(known, followed)) {
      if (isPaused && scope) onResumed();
      isPaused = !scope;
      return;
    }
    isPaused = false;
    const next = scope ?? null;
    if (next === followed) return;
    followed = next;
    change(next);
  };
  follow();
  const stop = accounts.onLocalIdentityStatusChanged(follow);
  return () => {
    clearTimeout(retry);
    stop();
    followed = null;
  };
}
