import { errorCode } from '#shared/errors.ts';

const cancellations = ['CLAIM_INTERRUPTED', 'SELECTIVE_USER_CANCELLED'];

/** Returns whether an error and all its causes are cancellations. */
export function isClaimCancellation(error: unknown): boolean {
  const seen = new Set<unknown>();
  const waiting = [error];
  let isCancelled = false;
  while (waiting.length > 0) {
    const current = waiting.pop();
    if (seen.has(current)) continue;
    seen.add(current);
    // After an unconfirmed drain, writes may still be running, so it is not a clean cancellation.
    if (!(current instanceof Error) || current.message === 'SELECTIVE_IO_DRAIN_UNCONFIRMED') {
      return false;
    }
    if (current instanceof AggregateError) {
      if (current.errors.length === 0) return false;
      waiting.push(...(current.errors as unknown[]));
    } else if (isCancellation(current)) isCancelled = true;
    else return false;
    if (current.cause !== undefined) waiting.push(current.cause);
  }
  return isCancelled;
}

function isCancellation(error: Error): boolean {
  if (cancellations.includes(error.message)) return true;
  const { code } = error as { code?: unknown };
  return error.name === 'AbortError' && (errorCode(error) === 'ABORT_ERR' || code === 20);
}
