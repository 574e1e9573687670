import { errorCode, errorMessage, errorName } from '#shared/errors.ts';

export type InstallOutcome = 'success' | 'failure' | 'cancelled' | 'stale' | 'timeout';

const cancelledErrors = ['AbortError', 'IDENTITY_OPERATION_CANCELLED', 'CANCELLED'];
const staleErrors = ['IDENTITY_SCOPE_STALE', 'Industry selection changed'];
const timeoutErrors = ['DeadlineError', 'TimeoutError', 'DEADLINE_EXCEEDED', 'ETIMEDOUT'];

/** Tells an operation that was cancelled or overtaken from one that failed. */
export function pluginInstallErrorOutcome(error: unknown): Exclude<InstallOutcome, 'success'> {
  const levels = error instanceof Error ? [error, error.cause] : [error];
  const names = levels.flatMap((level) => [
    errorName(level),
    errorCode(level) ?? '',
    errorMessage(level),
  ]);
  const isOneOf = (known: readonly string[]): boolean => names.some((name) => known.includes(name));
  if (isOneOf(cancelledErrors)) return 'cancelled';
  if (isOneOf(staleErrors)) return 'stale';
  return isOneOf(timeoutErrors) ? 'timeout' : 'failure';
}
