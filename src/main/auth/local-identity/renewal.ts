import { backoffDelay } from '#shared/async/backoff.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityStatus } from './local-identity-service.ts';

interface RenewableIdentity {
  getLocalIdentityStatus(): LocalIdentityStatus;
  refreshLocalIdentityStatus(): Promise<unknown>;
  onIdentityCalibrated(listener: () => void): Dispose;
}

const day = 24 * 60 * 60_000;
/** How long local data stays usable while the account service is unreachable. */
export const LOCAL_IDENTITY_VALIDITY_MS = 30 * day;
/** Renewal starts when this much validity is left, which makes it daily. */
const LOCAL_IDENTITY_RENEWAL_WINDOW_MS = 29 * day;

const checkInterval = 15_000;
const maxBackoffMs = 60_000;

export function isRenewalDue({ state, validUntil }: LocalIdentityStatus): boolean {
  if (state !== 'active' && state !== 'unverified') return false;
  return validUntil === null || validUntil - Date.now() <= LOCAL_IDENTITY_RENEWAL_WINDOW_MS;
}

/**
 * Renews the verification before it expires, and once after the start, which may have been offline. It backs off after
 * failures.
 */
export function startLocalIdentityRenewal(identity: RenewableIdentity): Dispose {
  let isConfirmed = false;
  let failures = 0;
  let nextAttempt = 0;
  let isRenewing = false;

  const isDue = (): boolean => {
    const status = identity.getLocalIdentityStatus();
    // The organisation may have admitted the member meanwhile.
    const isUsable = status.state === 'active' || status.state === 'access_denied';
    return isRenewalDue(status) || (isUsable && !isConfirmed);
  };

  async function renew(): Promise<void> {
    if (isRenewing) return;
    if (!isDue()) {
      failures = 0;
      nextAttempt = 0;
      return;
    }
    if (Date.now() < nextAttempt) return;
    isRenewing = true;
    // A failure shows in the status, which decides on the back-off.
    await identity.refreshLocalIdentityStatus().catch(() => {});
    isRenewing = false;
    failures = isDue() ? failures + 1 : 0;
    const backoff = { firstMs: checkInterval, maxMs: maxBackoffMs };
    nextAttempt = failures && Date.now() + backoffDelay(failures - 1, backoff);
  }

  const timer = setInterval(() => void renew(), checkInterval).unref();
  const stopListening = identity.onIdentityCalibrated(() => (isConfirmed = true));
  return () => {
    clearInterval(timer);
    stopListening();
  };
}
