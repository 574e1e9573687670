import { rename } from 'node:fs/promises';
import { delay } from '#shared/async/abort.ts';
import { errorCode } from '#shared/errors.ts';

export interface RenameRetryPolicy {
  /** Holds the wait before each retry, in milliseconds. */
  delaysMs: readonly number[];
  /** Only errors with these codes are retried. */
  codes: readonly string[];
}

/** Renames a file or directory, retrying under the policy if one is given. Throws the last error. */
export async function renameWithRetry(
  source: string,
  destination: string,
  policy?: RenameRetryPolicy,
  renameOnce = rename,
): Promise<void> {
  for (const delayMs of policy?.delaysMs ?? []) {
    try {
      return await renameOnce(source, destination);
    } catch (error) {
      if (!policy?.codes.includes(errorCode(error) ?? '')) throw error;
      await delay(delayMs);
    }
  }
  await renameOnce(source, destination);
}
