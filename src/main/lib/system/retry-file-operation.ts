import { errorCode } from '#shared/errors.ts';

interface RetryPolicy {
  /** The pause before each further try, in milliseconds. */
  delaysMs: readonly number[];
  errorCodes: readonly string[];
}

/** On Windows, a virus scanner or an indexer may hold a file for a moment. */
const briefHold: RetryPolicy = {
  delaysMs: [5, 10, 20],
  errorCodes: ['EBUSY', 'EPERM', 'EACCES'],
};

/** Blocks the process while it waits: for what has to be done before the next step of a start. */
export function retryFileOperationSync(operation: () => void, policy = briefHold): void {
  for (const pause of policy.delaysMs) {
    try {
      operation();
      return;
    } catch (error) {
      if (!policy.errorCodes.includes(errorCode(error) ?? '')) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
    }
  }
  operation();
}
