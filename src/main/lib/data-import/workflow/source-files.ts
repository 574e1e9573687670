import { randomUUID } from 'node:crypto';
import { constants, createWriteStream } from 'node:fs';
import { type FileHandle, lstat, mkdir, open, rm, utimes } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { placeNewFile } from '#main/lib/system/place-new-file.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

/** Without `O_NONBLOCK`, opening a named pipe would block until it has a writer. Windows has neither flag. */
const openFlags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

/** Reading more at once would delay windows, because each line is parsed. */
const chunkBytes = 64 * 1024;

/** Reports that a file of a source is a link, no file, or was written during the copy. */
export class UnstableSourceFileError extends CodedError {
  constructor(message: string) {
    super('IMPORT_SOURCE_UNSTABLE', { message });
  }
}

/** Opens a file for reading. Throws an `UnstableSourceFileError` for anything else, such as a link. */
export async function openSourceFile(file: string): Promise<FileHandle> {
  // Windows cannot refuse links when it opens a file.
  const isLink = !constants.O_NOFOLLOW && !(await lstat(file)).isFile();
  if (isLink) throw new UnstableSourceFileError('Imported source is not a regular file');
  const handle = await open(file, openFlags).catch((error: unknown) => {
    if (errorCode(error) !== 'ELOOP') throw error;
    throw new UnstableSourceFileError('Imported source is not a regular file');
  });
  if ((await handle.stat()).isFile()) return handle;
  await handle.close();
  throw new UnstableSourceFileError('Imported source is not a regular file');
}

/**
 * Yields the lines of an open file, which a line feed ends. Only what the file held at first is read, so a program that keeps
 * writing to it cannot make this endless.
 */
export async function* readSourceLines(handle: FileHandle): AsyncGenerator<Buffer> {
  let pending: Buffer[] = [];
  for await (const chunk of readChunks(handle)) {
    let start = 0;
    for (let end = chunk.indexOf('\n'); end !== -1; end = chunk.indexOf('\n', start)) {
      const line = chunk.subarray(start, end);
      yield pending.length === 0 ? line : Buffer.concat([...pending, line]);
      pending = [];
      start = end + 1;
    }
    if (start < chunk.length) pending.push(chunk.subarray(start));
  }
  if (pending.length > 0) yield Buffer.concat(pending);
}

async function* readChunks(handle: FileHandle): AsyncGenerator<Buffer> {
  const { size } = await handle.stat();
  for (let position = 0; position < size;) {
    const chunk = Buffer.allocUnsafe(Math.min(chunkBytes, size - position));
    const { bytesRead } = await handle.read(chunk, 0, chunk.length, position);
    if (bytesRead === 0) return;
    yield chunk.subarray(0, bytesRead);
    position += bytesRead;
  }
}

/**
 * Copies a file of a source, and creates the folders above the target. The target appears only when it is complete, and
 * one that exists is kept. Throws an `UnstableSourceFileError` if the source changes meanwhile.
 */
export async function copySourceFile(
  source: string,
  target: string,
  signal?: AbortSignal,
): Promise<void> {
  const directory = path.dirname(target);
  await mkdir(directory, { recursive: true });
  // `removeUnfinishedWrites` finds this name, should the process be killed.
  const temporary = path.join(directory, `.import.${randomUUID()}.tmp`);
  await using handle = await openSourceFile(source);
  try {
    const before = await handle.stat();
    await pipeline(
      // An empty file is read up to its first byte, because a stream cannot end before it.
      handle.createReadStream({ autoClose: false, start: 0, end: Math.max(before.size, 1) - 1 }),
      createWriteStream(temporary, { flags: 'wx', mode: before.mode & 0o777 }),
      { signal },
    );
    const after = await handle.stat();
    if (before.size !== after.size || before.mtimeMs !== after.mtimeMs) {
      throw new UnstableSourceFileError('Imported source changed while it was copied');
    }
    await utimes(temporary, before.atime, before.mtime);
    await placeNewFile(temporary, target).catch((error: unknown) => {
      if (errorCode(error) !== 'EEXIST') throw error;
    });
  } finally {
    await rm(temporary, { force: true });
  }
}
