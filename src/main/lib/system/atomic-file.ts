import { randomUUID } from 'node:crypto';
import { linkSync, renameSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import path from 'node:path';
import { type RenameRetryPolicy, renameWithRetry } from '#platform/system/rename-retry.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorCode } from '#shared/errors.ts';

interface WriteOptions {
  /** The file mode, 0600 by default. */
  mode?: number;
  /** Starts the temporary file's name. By default it is made from the file's own name. */
  temporaryPrefix?: string;
  /**
   * Runs when the content is on disk, in one step with the replacement, so that nothing comes between. It runs again if
   * that has to be repeated. If it throws, the target stays as it is.
   */
  beforePublish?: () => void;
}

/**
 * Replaces the file atomically: after a crash it holds either the old or the new content. By default other users
 * cannot read it, even while it is being written.
 */
export async function writeFileAtomic(
  file: string,
  data: string | Uint8Array,
  options: WriteOptions & { renameRetry?: RenameRetryPolicy } = {},
): Promise<void> {
  const { beforePublish, renameRetry, ...rest } = options;
  await publish(file, data, rest, (temporary) =>
    beforePublish
      ? renameIf(temporary, file, beforePublish, renameRetry)
      : renameWithRetry(temporary, file, renameRetry),
  );
}

/** Renames a file or directory. `check` runs in one step with each attempt, and nothing is renamed if it throws. */
export function renameIf(
  source: string,
  target: string,
  check: () => void,
  policy?: RenameRetryPolicy,
): Promise<void> {
  return renameWithRetry(source, target, policy, async (from, to) => {
    check();
    renameSync(from, to);
  });
}

/** Works like `writeFileAtomic`, but returns false and changes nothing if the file exists. */
export async function createFileAtomic(
  file: string,
  data: string | Uint8Array,
  options: WriteOptions = {},
): Promise<boolean> {
  try {
    // Unlike a rename, a link fails if the target exists.
    await publish(file, data, options, async (temporary) => linkSync(temporary, file));
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
}

/** Flushes the directory, so that a rename or a new entry survives a power failure. */
export async function syncDirectory(directory: string, platform = process.platform): Promise<void> {
  // Windows cannot open directories, and its file system journals the order anyway.
  if (platform === 'win32') return;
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
  { mode = 0o600, temporaryPrefix = prefixFor(file), beforePublish }: WriteOptions,
  place: (temporary: string) => Promise<void>,
): Promise<void> {
  const directory = path.dirname(file);
  const temporary = path.join(directory, `${temporaryPrefix}${randomUUID()}.tmp`);
  try {
    const handle = await open(temporary, 'wx', mode);
    try {
      await handle.writeFile(data);
      await handle.sync();
    } finally {
      await handle.close();
    }
    beforePublish?.();
    await place(temporary);
  } finally {
    await rm(temporary, { force: true });
  }
  await syncDirectory(directory);
}

/** File systems allow a name of 255 bytes, and a Chinese character takes three. */
function prefixFor(file: string): string {
  return `.${cutText(path.basename(file), 70)}.`;
}
