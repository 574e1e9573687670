import type { Page } from '#platform/shell/api.ts';
import type { Guest } from '#platform/shell/guests/api.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  findGuest: (id: number) => Guest | undefined;
  log: Pick<CategoryLogger, 'warn'>;
}

/**
 * Returns the guest with this id if it is open, belongs to the host page and runs in the expected partition.
 * Otherwise a tab must not use it.
 */
export function verifyInAppBrowserGuest(
  id: number,
  expectedPartition: string,
  host: { page: Page; isClosed: boolean },
  { findGuest, log }: Deps,
): Guest | undefined {
  const guest = findGuest(id);
  if (!guest) {
    log.warn('Rejected guest attach: not a webview', { id });
    return undefined;
  }
  if (guest.isClosed || host.isClosed || guest.host !== host.page) return undefined;
  if (guest.partition === expectedPartition) return guest;
  log.warn('Rejected guest attach: partition mismatch', { id, partition: expectedPartition });
  return undefined;
}
