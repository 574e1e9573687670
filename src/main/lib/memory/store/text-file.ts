import { readFileSync } from 'node:fs';
import { errorCode } from '#shared/errors.ts';

/**
 * Returns undefined if the file does not exist. A turn waits for these files of a few kilobytes, and handing them
 * to the thread pool takes much longer than reading them.
 */
export function readTextFile(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
