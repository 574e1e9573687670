import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const closeTimeoutMs = 2000;

/**
 * Closes something without letting it hold up shutdown: a failure or time-out is only logged. While the user's
 * data is being migrated it is thrown, because the migration must know that something may still be writing.
 */
export async function closeWithTimeout(
  close: () => Promise<void>,
  label: string,
  log: CategoryLogger,
): Promise<void> {
  try {
    await withDeadline(closeTimeoutMs, close, { what: label });
  } catch (error) {
    const isTimeout = error instanceof DeadlineError;
    if (businessAdmission.isBlocked()) {
      throw isTimeout ? new CodedError('SELECTIVE_MCP_CLOSE_TIMEOUT', { cause: error }) : error;
    }
    if (isTimeout) log.warn(`${label} close timeout, forcing cleanup`);
    else log.error(`Failed to close ${label}`, { error: errorMessage(error) });
  }
}
