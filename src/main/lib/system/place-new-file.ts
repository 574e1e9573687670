import { link, open, rm } from 'node:fs/promises';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { errorCode } from '#shared/errors.ts';

/** Gives a complete file its name in the same folder. Throws EEXIST rather than replace a file. */
export async function placeNewFile(source: string, file: string): Promise<void> {
  try {
    await link(source, file);
  } catch (error) {
    if (errorCode(error) === 'EEXIST') throw error;
    // Some disks have no links.
    await (await open(file, 'wx')).close();
    await renameWithRetry(source, file).catch(async (failure: unknown) => {
      await rm(file, { force: true });
      throw failure;
    });
  }
}
