import { type BigIntStats, constants, type Stats } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { errorCode } from '#shared/errors.ts';

const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

type FileIdentity = Pick<Stats, 'dev' | 'ino'> | Pick<BigIntStats, 'dev' | 'ino'>;

/** Returns whether both describe the same file, which may have been written to since. */
export function isSameFile(
  one: FileIdentity | undefined,
  other: FileIdentity | undefined,
): boolean {
  return one !== undefined && one.dev === other?.dev && one.ino === other.ino;
}

/**
 * Opens a regular file that was examined before, for reading. Returns undefined if a link, a pipe or another file has taken
 * its place since.
 */
export async function openExamined(
  file: string,
  examined: FileIdentity,
): Promise<FileHandle | undefined> {
  const handle = await open(file, flags).catch((error: unknown) => {
    if (errorCode(error) !== 'ELOOP') throw error;
  });
  if (!handle) return undefined;
  try {
    const opened = await handle.stat({ bigint: typeof examined.ino === 'bigint' });
    if (opened.isFile() && isSameFile(opened, examined)) return handle;
  } catch (error) {
    await handle.close();
    throw error;
  }
  await handle.close();
  return undefined;
}
