import { stat } from 'node:fs/promises';
import { errorCode } from '#shared/errors.ts';

/** Returns whether the path leads to a file or directory. Throws if that cannot be found out. */
export async function pathExists(file: string): Promise<boolean> {
  try {
    await stat(file);
    return true;
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return false;
    throw error;
  }
}
