import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityStatus } from './local-identity-service.ts';

interface RenewableIdentity {
  getLocalIdentityStatus(): LocalIdentityStatus;
  refreshLocalIdentityStatus(): Promise<unknown>;
}

const day = 24 * 60 * 60_000;
/** How long somebody may work with their local data while the account service cannot be reached. */
export const LOCAL_IDENTITY_VALIDITY_MS = 30 * day;
/** The service is asked again when this much is left, which is once a day. */
const LOCAL_IDENTITY_RENEWAL_WINDOW_MS = 29 * day;

const checkInterval = 15_000;
const longestPause = 60_000;

export function isRenewalDue({ state, validUntil }: LocalIdentityStatus): boolean {
  if (state !== 'active' && state !== 'unverified') return false;
  return validUntil === null || validUntil - Date.now() <= LOCAL_IDENTITY_RENEWAL_WINDOW_MS;
}

/** Has the identity confirmed again in good time. Failures stretch the pauses. */
export function startLocalIdentityRenewal(identity: RenewableIdentity): Dispose {
  let failures = 0;
  let nextAttempt = 0;
  let isRenewing = false;

  async function renew(): Promise<void> {
    const isDue = isRenewalDue(identity.getLocalIdentityStatus());
    if (isRenewing || !isDue || Date.now() < nextAttempt) return;
    isRenewing = true;
    await identity.refreshLocalIdentityStatus();
    isRenewing = false;
    failures = isRenewalDue(identity.getLocalIdentityStatus()) ? failures + 1 : 0;
    const pause = checkInterval * 2 ** (failures - 1);
    nextAttempt = failures && Date.now() + Math.min(pause, longestPause);
  }

  const timer = setInterval(() => void renew(), checkInterval).unref();
  return () => clearInterval(timer);
}
