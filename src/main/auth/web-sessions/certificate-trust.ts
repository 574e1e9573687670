import type { Guests } from '#platform/shell/guests/api.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const registered = new WeakSet<object>();

/** Refuses every certificate that failed verification, so that its page or frame does not load. */
export function registerIframeCertificateTrustHandler(
  guests: Pick<Guests, 'onCertificateError'>,
  log: CategoryLogger,
): void {
  if (registered.has(guests)) return;
  registered.add(guests);
  guests.onCertificateError(() => 'refuse');
  log.info('Certificate error handler for web contents registered');
}
