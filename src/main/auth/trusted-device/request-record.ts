import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** The latest approval request of each account, so that its result is recognised after a restart. */
const requestsSetting = defineSetting({
  key: 'internal:trustedDeviceRequests',
  schema: z.record(z.string(), z.object({ id: z.string(), status: z.string() })),
  default: {},
  scope: 'device',
});

export function readTrustedDeviceRequestId(accountId: string | undefined): string | undefined {
  return accountId ? getSetting(requestsSetting)[accountId]?.id : undefined;
}

/** Records the account's request. A failure is only logged. */
export function writeTrustedDeviceRequest(
  accountId: string | undefined,
  { id, status = '' }: { id: string; status?: string },
  log: CategoryLogger,
): void {
  if (!accountId || !id) {
    return log.warn('Trusted device request record missing accountId/id, persist skipped');
  }
  try {
    updateSetting(requestsSetting, (requests) => ({ ...requests, [accountId]: { id, status } }));
  } catch (error) {
    log.warn('Failed to persist trusted device request record', { error: errorMessage(error) });
  }
}
