import { errorCode } from '#shared/errors.ts';

interface RetryPolicy {
  /** Lists the delay before each retry, in milliseconds. */
  delaysMs: readonly number[];
  errorCodes: readonly string[];
  /** Runs before each wait. Retries are numbered from 1. */
  onRetry?: (error: unknown, retry: number, delayMs: number) => void;
}

/** On Windows, a virus scanner or an indexer may hold a file for a moment. */
const briefHold: RetryPolicy = {
  delaysMs: [5, 10, 20],
  errorCodes: ['EBUSY', 'EPERM', 'EACCES'],
};

/** Retries synchronously, blocking the process. Use it only for start-up steps that cannot be asynchronous. */
export function retryFileOperationSync(operation: () => void, policy = briefHold): void {
  for (const [index, pause] of policy.delaysMs.entries()) {
    try {
      operation();
      return;
    } catch (error) {
      if (!policy.errorCodes.includes(errorCode(error) ?? '')) throw error;
      policy.onRetry?.(error, index + 1, pause);
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
    }
  }
  operation();
}
