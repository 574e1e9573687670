import { constants } from 'node:fs';
import { copyFile, link } from 'node:fs/promises';

/** Gives a complete file one more name in its folder. Throws EEXIST rather than replace a file. */
export async function placeNewFile(source: string, file: string): Promise<void> {
  // Some disks have no links.
  await link(source, file).catch(() => copyFile(source, file, constants.COPYFILE_EXCL));
}
