import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { CodedError, type ErrorCode } from '#shared/errors.ts';

/** Waits for the operation, and fails with the code if it takes too long. */
export async function waitForBrowserRelayShutdown<Result>(
  operation: Promise<Result>,
  timeoutMs: number,
  code: ErrorCode,
): Promise<Result> {
  try {
    return await withDeadline(timeoutMs, () => operation);
  } catch (error) {
    throw error instanceof DeadlineError ? new CodedError(code, { cause: error }) : error;
  }
}
