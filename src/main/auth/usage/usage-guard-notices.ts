import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

export interface UsageGuardNotice {
  kind: 'credit';
}

interface Subscriber {
  notify: (notice: UsageGuardNotice) => void;
  scope: LocalIdentityScope | undefined;
}

const log = createCategoryLogger('UsageGuard');
const subscribers = new Set<Subscriber>();

/** Delivers the warnings of one identity, by default the caller's. Throws if that identity has ended. */
export function subscribeUsageGuardNotices(
  notify: Subscriber['notify'],
  scope = getChatIdentityScope(),
): Dispose {
  if (scope) assertLocalIdentityScope(scope);
  const subscriber = { notify, scope };
  subscribers.add(subscriber);
  log.info('Notification subscriber attached', { subscribers: subscribers.size });
  return () => void subscribers.delete(subscriber);
}

/** Returns the subscribers of the identity that is signed in. */
export function listUsageGuardSubscribers(): Subscriber[] {
  return [...subscribers].filter(({ scope }) => !scope || isIdentityHostScopeCurrent(scope));
}
