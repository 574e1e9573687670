import { withDeadline } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

type LogoutPreparation = () => Promise<{ success: boolean; message?: string }>;

const KPW_LOGOUT_GRACE_PERIOD_MS = 3000;

let prepareLogout: LogoutPreparation | undefined;

/** Lets the workspace CLI's connector sign out together with the account. */
export function registerKpwLogoutPreparation(prepare: LogoutPreparation): Dispose {
  prepareLogout = prepare;
  return () => {
    if (prepareLogout === prepare) prepareLogout = undefined;
  };
}

/** Signs the workspace CLI out. Never rejects. */
export async function cleanupKpwForDovriLogout(log: CategoryLogger): Promise<void> {
  if (!prepareLogout) return;
  const warning = 'Failed to clean KPW during Dovri logout (non-fatal)';
  try {
    const { success, message } = await prepareLogout();
    if (success) log.info('KPW cleanup completed for Dovri logout');
    else log.warn(warning, { message });
  } catch (error) {
    log.warn(warning, { error: errorMessage(error) });
  }
}

/** Waits for the clean-up, but no longer than the grace period. It then goes on by itself. */
export async function waitForKpwCleanupBestEffort(
  cleanup: Promise<void>,
  log: CategoryLogger,
  gracePeriodMs = KPW_LOGOUT_GRACE_PERIOD_MS,
): Promise<void> {
  await withDeadline(gracePeriodMs, () => cleanup).catch(() => {
    const message = 'KPW cleanup exceeded logout grace period; continuing in background';
    log.warn(message, { gracePeriodMs });
  });
}
