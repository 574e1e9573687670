import { randomUUID } from 'node:crypto';
import { link, open, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';

interface WriteOptions {
  /** 0600 unless the file is meant for others too. */
  mode?: number;
}

/**
 * Replaces the file in one step: after a crash it holds the old content or the new, never a part. Others
 * on the machine cannot read it, not even while it is written.
 */
export async function writeFileAtomic(
  file: string,
  data: string | Uint8Array,
  options: WriteOptions = {},
): Promise<void> {
  await publish(file, data, options, (temporary) => rename(temporary, file));
}

/** Like `writeFileAtomic`, but answers false and leaves the file alone when there is one already. */
export async function createFileAtomic(
  file: string,
  data: string | Uint8Array,
  options: WriteOptions = {},
): Promise<boolean> {
  try {
    // A link, unlike a rename, never replaces what is there.
    await publish(file, data, options, (temporary) => link(temporary, file));
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
}

/** Makes a rename or a new entry in the directory survive a power cut. */
export async function syncDirectory(directory: string): Promise<void> {
  // Windows cannot open directories; its file system keeps the order by itself.
  if (process.platform === 'win32') return;
  const handle = await open(directory, 'r');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}

async function publish(
  file: string,
  data: string | Uint8Array,
  { mode = 0o600 }: WriteOptions,
  place: (temporary: string) => Promise<void>,
): Promise<void> {
  const directory = path.dirname(file);
  const temporary = path.join(directory, `.${path.basename(file)}.${randomUUID()}.tmp`);
  try {
    const handle = await open(temporary, 'wx', mode);
    try {
      await handle.writeFile(data);
      await handle.sync();
    } finally {
      await handle.close();
    }
    await place(temporary);
  } finally {
    await rm(temporary, { force: true });
  }
  await syncDirectory(directory);
}
