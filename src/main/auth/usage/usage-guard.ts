import { getAccountServices } from '#main/auth/account-services.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { isCreditWarningEnabled } from '#main/lib/config/gates/catalogue.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { creditAlertSettingsSchema } from '#shared/account/usage.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { CreditAlertState, readCreditSample } from './credit-alert.ts';
import { listUsageGuardSubscribers } from './usage-guard-notices.ts';

export const creditAlertSetting = defineSetting({
  key: 'creditAlert',
  schema: creditAlertSettingsSchema,
  default: { creditEnabled: true, creditThreshold: null },
  scope: 'device',
});

/** Warns the windows when a reading of the usage shows that little is left, until disposed. */
export function startUsageGuard(): Dispose {
  const state = new CreditAlertState();
  return getAccountServices().usage.onUsage((usage) => {
    const subscribers = listUsageGuardSubscribers();
    // The warning comes only once, so it waits until a window can show it.
    if (subscribers.length === 0) return;
    const { id, orgId, teamId } = getAuthManagerV2().getUser() ?? {};
    const observation = { scope: JSON.stringify([id, orgId, teamId]), observedAt: Date.now() };
    if (!state.observe(...readCreditSample(usage, getSetting(creditAlertSetting), observation))) {
      return;
    }
    for (const { notify } of subscribers) notify({ kind: 'credit' });
  });
}

/** Reads the usage again, for example after a turn, if a warning could follow. Never rejects. */
export async function checkCredits(): Promise<void> {
  try {
    if (!isCreditWarningEnabled() || !getSetting(creditAlertSetting).creditEnabled) return;
    await getAccountServices().usage.refreshAccountUsage();
  } catch (error) {
    const log = createCategoryLogger('UsageGuard');
    log.warn('Failed to check the remaining credits', { error: errorMessage(error) });
  }
}
