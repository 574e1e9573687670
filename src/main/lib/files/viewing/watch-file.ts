import { stat } from 'node:fs/promises';
import { delay } from '#shared/async/abort.ts';
import { CodedError, errorCode, hasErrorCode } from '#shared/errors.ts';
import type { WatchedFile } from '#shared/files/viewed-files.ts';
import { isOversizedPicture } from './picture-size.ts';

interface Options {
  /** Returns the real path. Throws if the file is missing or may not be shown. */
  authorize: () => Promise<string>;
  signal?: AbortSignal;
  intervalMs?: number;
}

/**
 * Yields a file's state now and after each change. It polls, because change events are lost when a file or its
 * folder is replaced, and on network drives.
 */
export async function* watchFile(options: Options): AsyncGenerator<WatchedFile> {
  const { authorize, signal, intervalMs = 300 } = options;
  let target: string | undefined;
  let shown: string | undefined;
  let previous: string | undefined;
  while (!signal?.aborted) {
    target ??= await findTarget(authorize);
    const { version, size } = await readVersion(target);
    // A file that is still being written is reported once it has stayed the same for one interval.
    if (version !== shown && (shown === undefined || version === previous)) {
      shown = version;
      yield target && size !== undefined
        ? { state: 'ready', version, size, isOversizedPicture: await isOversizedPicture(target) }
        : { state: 'missing' };
    }
    // After a change, the name may lead to another file.
    if (version !== previous) target = undefined;
    previous = version;
    // Looking for a missing file queries the database, so it is done less often.
    await delay(version === '' ? intervalMs * 4 : intervalMs, signal).catch(() => {});
  }
}

async function findTarget(authorize: Options['authorize']): Promise<string | undefined> {
  try {
    return await authorize();
  } catch (error) {
    if (hasErrorCode(error, 'FILE_NOT_FOUND')) return undefined;
    throw error;
  }
}

async function readVersion(file?: string): Promise<{ version: string; size?: number }> {
  if (file === undefined) return { version: '' };
  try {
    const stats = await stat(file);
    if (!stats.isFile()) throw new CodedError('FILE_NOT_REGULAR');
    return { version: `${stats.ino}-${stats.mtimeMs}-${stats.size}`, size: stats.size };
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return { version: '' };
    throw error;
  }
}
