import { rename } from 'node:fs/promises';
import { delay } from '#shared/async/abort.ts';
import { errorCode } from '#shared/errors.ts';

export interface RenameRetryPolicy {
  /** Holds the wait before each retry, in milliseconds. */
  delaysMs: readonly number[];
  /** Only errors with these codes are retried. */
  codes: readonly string[];
}

/** On Windows, a virus scanner or an indexer often holds a file for a moment after it was written. */
export function defaultRenameRetry(platform = process.platform): RenameRetryPolicy {
  const delaysMs = platform === 'win32' ? [20, 50, 100, 200, 500] : [];
  return { delaysMs, codes: ['EBUSY', 'EPERM', 'EACCES'] };
}

/** Renames a file or directory, retrying under the policy. Throws the last error. */
export async function renameWithRetry(
  source: string,
  destination: string,
  policy = defaultRenameRetry(),
  renameOnce = rename,
): Promise<void> {
  for (const delayMs of policy.delaysMs) {
    try {
      return await renameOnce(source, destination);
    } catch (error) {
      if (!policy.codes.includes(errorCode(error) ?? '')) throw error;
      await delay(delayMs);
    }
  }
  await renameOnce(source, destination);
}
