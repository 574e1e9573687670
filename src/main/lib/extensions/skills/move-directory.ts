import { rename, rm } from 'node:fs/promises';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { delay } from '#shared/async/abort.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { replaceDirectory } from './skill-directories.ts';

const log = createCategoryLogger('Skills');
/** On Windows, of a file that another program has open. */
const heldOpenCodes = new Set(['EBUSY', 'EPERM', 'EACCES']);

/** Moves a skill, also to another drive. The one that was there stays until the new one is complete. */
export async function moveDirectory(source: string, destination: string): Promise<void> {
  try {
    await rename(source, destination);
    return;
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
  }
  log.warn('Cross-device rename detected, using copy+delete fallback', { source });
  await replaceDirectory(source, destination);
  try {
    await rm(source, { recursive: true });
  } catch (error) {
    const facts = { source, error: errorMessage(error) };
    log.warn('Failed to remove source directory after copy fallback', facts);
  }
}

/** The same for a skill from which somebody may just be reading. */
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
