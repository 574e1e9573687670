import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { open, rm, type FileHandle } from 'node:fs/promises';
import { limitExceeded } from './entry-paths.ts';
import { archiveInvalid } from './read-archive.ts';

/** A private copy of a package, which nobody changes between its inspection and its installation. */
export interface ArchiveSnapshot {
  readonly path: string;
  /** In lower-case hexadecimal digits. */
  readonly sha256: string;
  readonly sizeBytes: number;
}

/** A snapshot that is being read. */
export interface OpenArchiveSnapshot {
  readonly handle: Pick<FileHandle, 'read'>;
  readonly sizeBytes: number;
  readonly signal?: AbortSignal;
}

/** Fills `length` bytes of the buffer from `offset` on with the bytes at `position` of the snapshot. */
export async function readExactly(
  { handle, sizeBytes, signal }: OpenArchiveSnapshot,
  buffer: Uint8Array,
  offset: number,
  length: number,
  position: number,
): Promise<void> {
  signal?.throwIfAborted();
  if (position < 0 || position + length > sizeBytes) {
    throw archiveInvalid('ZIP 读取范围超出归档大小。');
  }
  for (let done = 0; done < length;) {
    const { bytesRead } = await handle.read(buffer, offset + done, length - done, position + done);
    signal?.throwIfAborted();
    if (bytesRead === 0) throw archiveInvalid('NKAPP 归档在读取期间发生变化。');
    done += bytesRead;
  }
}

/**
 * Copies a package, or a collection of packages, so that it cannot change any more. Throws if the copy exists already,
 * and leaves none if it fails.
 */
export async function snapshotBundle(
  sourcePath: string,
  snapshotPath: string,
  maxArchiveBytes: number,
  signal?: AbortSignal,
): Promise<ArchiveSnapshot> {
  signal?.throwIfAborted();
  // Opening a named pipe would otherwise wait for its writer.
  const source = await open(sourcePath, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const stats = await source.stat();
    if (!stats.isFile()) throw archiveInvalid('合集来源必须是普通文件。');
    if (stats.size > maxArchiveBytes) throw limitExceeded('maxArchiveBytes');
    const target = await open(snapshotPath, 'wx', 0o600);
    try {
      const copy = await copyBytes(source, target, maxArchiveBytes, signal);
      await target.chmod(0o400);
      return { path: snapshotPath, ...copy };
    } catch (error) {
      await rm(snapshotPath, { force: true });
      throw error;
    } finally {
      await target.close();
    }
  } finally {
    await source.close();
  }
}

async function copyBytes(
  source: FileHandle,
  target: FileHandle,
  maxArchiveBytes: number,
  signal?: AbortSignal,
): Promise<Pick<ArchiveSnapshot, 'sha256' | 'sizeBytes'>> {
  const hash = createHash('sha256');
  let sizeBytes = 0;
  for await (const chunk of source.createReadStream({ autoClose: false })) {
    signal?.throwIfAborted();
    const bytes = chunk as Buffer;
    sizeBytes += bytes.length;
    if (sizeBytes > maxArchiveBytes) throw limitExceeded('maxArchiveBytes');
    hash.update(bytes);
    await target.writeFile(bytes);
  }
  return { sha256: hash.digest('hex'), sizeBytes };
}
