import { randomUUID } from 'node:crypto';
import { linkSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import path from 'node:path';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { errorCode } from '#shared/errors.ts';
import { removeAbandoned } from './temporary-directory.ts';

const partialPrefix = '.nuvikwork-download-';

/**
 * Returns a hidden path for a file that the folder is about to receive. Removes those that the application left there when
 * it was killed.
 */
export async function choosePartialFile(folder: string): Promise<string> {
  // The folder may not be readable, and still take new files.
  await removeAbandoned(folder, partialPrefix).catch(() => {});
  return path.join(folder, `${partialPrefix}${randomUUID()}.part`);
}

/** Gives a complete file its name in the same folder. Throws EEXIST rather than replace a file. */
export async function placeNewFile(source: string, file: string): Promise<void> {
  try {
    linkSync(source, file);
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

/** Works like `placeNewFile`, but adds a number to a name that is taken. Returns the file's path. */
export async function placeUnderFreeName(source: string, wanted: string): Promise<string> {
  const { dir, name, ext } = path.parse(wanted);
  for (let attempt = 1; ; attempt += 1) {
    const file = attempt === 1 ? wanted : path.join(dir, `${name} (${attempt})${ext}`);
    try {
      await placeNewFile(source, file);
      return file;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}
