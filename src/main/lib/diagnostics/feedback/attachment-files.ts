import { createHash } from 'node:crypto';
import { realpathSync, type Stats, statSync } from 'node:fs';
import { chmod, type FileHandle, lstat, mkdir, open } from 'node:fs/promises';
import path from 'node:path';
import { openExamined } from '#main/lib/system/open-examined.ts';
import { errorCode } from '#shared/errors.ts';
import {
  FeedbackArchiveOverwriteError,
  FeedbackAttachmentError,
  type FeedbackInitiate,
} from './types.ts';

const pieceBytes = 1024 * 1024;

export type AssertActive = () => void;

export type ArchiveFacts = Pick<FeedbackInitiate, 'file_size' | 'file_sha256'>;

/** Creates a directory that only the user can open. Throws if there is a link or a file in its place. */
export async function ensurePrivateFeedbackDirectory(directory: string): Promise<void> {
  await mkdir(directory, { recursive: true, mode: 0o700 });
  await assertPlainDirectories([directory]);
  await chmod(directory, 0o700);
}

/** Throws `FeedbackArchiveOverwriteError` if writing to `destination` would replace the stored archive. */
export function assertFeedbackArchiveDestinationSync(
  storedArchive: string,
  destination: string,
): void {
  const [stored, target] = [storedArchive, destination].map((file) => ({
    absolute: path.resolve(file),
    name: path.basename(file),
    stat: orUndefined(() => statSync(file)),
    directory: orUndefined(() => realpathSync(path.dirname(file))),
  }));
  const isSameFile =
    stored?.stat !== undefined &&
    stored.stat.ino === target?.stat?.ino &&
    stored.stat.dev === target.stat.dev;
  const isSameEntry =
    stored?.directory !== undefined &&
    stored.directory === target?.directory &&
    stored.name === target.name;
  if (stored?.absolute === target?.absolute || isSameFile || isSameEntry) {
    throw new FeedbackArchiveOverwriteError();
  }
}

function orUndefined<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** Returns the status of the entry itself, or undefined if there is none. */
export async function examine(file: string): Promise<Stats | undefined> {
  try {
    return await lstat(file);
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return undefined;
    throw error;
  }
}

export async function assertPlainDirectories(directories: readonly string[]): Promise<void> {
  for (const directory of directories) {
    if ((await examine(directory))?.isDirectory()) continue;
    throw new FeedbackAttachmentError('Unsafe feedback directory');
  }
}

/** Opens a file without following a link. Throws if another file has taken its place since it was examined. */
export async function openRegularFile(file: string, expected: Stats): Promise<FileHandle> {
  const handle = await openExamined(file, expected);
  if (!handle) throw new FeedbackAttachmentError('Feedback attachment has changed');
  return handle;
}

export async function* piecesOf(handle: FileHandle): AsyncGenerator<Buffer> {
  const buffer = Buffer.alloc(pieceBytes);
  for (;;) {
    const { bytesRead } = await handle.read(buffer, 0, buffer.length, null);
    if (bytesRead === 0) return;
    yield buffer.subarray(0, bytesRead);
  }
}

/** Copies a regular file to a new one that is on the disk afterwards. Returns the size and digest of what was read. */
export async function copyFile(
  source: string,
  target: string,
  assertActive: AssertActive,
): Promise<ArchiveFacts> {
  const stat = await examine(source);
  if (!stat?.isFile()) throw new FeedbackAttachmentError('Feedback attachment is missing');
  const reader = await openRegularFile(source, stat);
  try {
    const writer = await open(target, 'wx', 0o600);
    try {
      const hash = createHash('sha256');
      let size = 0;
      for await (const piece of piecesOf(reader)) {
        hash.update(piece);
        await writer.writeFile(piece);
        size += piece.length;
        assertActive();
      }
      await writer.sync();
      return { file_size: size, file_sha256: hash.digest('hex') };
    } finally {
      await writer.close();
    }
  } finally {
    await reader.close();
  }
}
