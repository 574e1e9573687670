import { longestTimerMs } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

export interface IdentityStatusSource {
  isCurrent: (scope: LocalIdentityScope) => boolean;
  /** Returns when the identity's authorisation ends, in milliseconds since the epoch. */
  readValidUntil: () => number | null;
  onStatusChanged: (listener: () => void) => Dispose;
}

/**
 * Runs `onExpired` once when the identity that a window was opened for has ended. The returned function ends the
 * binding. A window without an identity is not bound.
 */
export function bindIdentityWindow(
  scope: LocalIdentityScope | undefined,
  onExpired: () => void,
  identity: IdentityStatusSource,
): Dispose {
  if (!scope) return () => {};
  let hasEnded = false;
  let isChecking = false;
  let timer: NodeJS.Timeout | undefined;
  let unsubscribe: Dispose | undefined;
  const end = (): void => {
    hasEnded = true;
    clearTimeout(timer);
    unsubscribe?.();
  };
  const check = (): void => {
    if (hasEnded || isChecking) return;
    isChecking = true;
    try {
      if (!identity.isCurrent(scope)) {
        end();
        onExpired();
        return;
      }
      const validUntil = identity.readValidUntil();
      clearTimeout(timer);
      if (validUntil === null) return;
      const delay = Math.min(Math.max(validUntil - Date.now() + 1, 1), longestTimerMs);
      timer = setTimeout(check, delay).unref();
    } finally {
      isChecking = false;
    }
  };
  unsubscribe = identity.onStatusChanged(check);
  check();
  return end;
}
