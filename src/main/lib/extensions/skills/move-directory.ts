import { rm } from 'node:fs/promises';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type RenameRetryPolicy, renameWithRetry } from '#platform/system/rename-retry.ts';
import { delay } from '#shared/async/abort.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { replaceDirectory } from './skill-directories.ts';

const log = createCategoryLogger('Skills');
/** Windows reports these codes for a file that another process has open. */
const heldOpenCodes = new Set(['EBUSY', 'EPERM', 'EACCES']);

/** Moves a directory, also across drives. An existing destination stays until the copy is complete. */
export async function moveDirectory(
  source: string,
  destination: string,
  renameRetry?: RenameRetryPolicy,
): Promise<void> {
  try {
    await renameWithRetry(source, destination, renameRetry);
    return;
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
  }
  log.warn('Cross-device rename detected, using copy+delete fallback', { source });
  await replaceDirectory(source, destination);
  try {
    await rm(source, { recursive: true });
  } catch (error) {
    const fields = { source, error: errorMessage(error) };
    log.warn('Failed to remove source directory after copy fallback', fields);
  }
}

/** Moves a directory, retrying while another process holds one of its files open. */
export async function moveDirectoryWithLockRetry(
  source: string,
  destination: string,
  { retries = 3, retryDelayMs = 500, move = moveDirectory } = {},
): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      await move(source, destination);
      return;
    } catch (error) {
      const code = errorCode(error) ?? '';
      if (attempt > retries || !heldOpenCodes.has(code)) throw error;
      log.warn('Directory move blocked by open handles, retrying', { attempt, code });
      await delay(retryDelayMs);
    }
  }
}
