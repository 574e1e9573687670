import { closeSync, constants, fstatSync, openSync, readSync, type Stats } from 'node:fs';
import { open } from 'node:fs/promises';
import { assertBatchInteger, BatchError } from '../batch-processing/batch-errors.ts';
import type { AssertCurrent } from './source-root.ts';

const defaultCap = 4 * 1024 * 1024;
const chunkSize = 64 * 1024;
/** Without `O_NONBLOCK`, opening a named pipe would block until it has a writer. */
const openFlags = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/**
 * Reads a regular file of at most `cap` bytes (null for no limit). Throws if the file changes during the read.
 * It follows links; callers that must refuse them call `readClaimRegularFileStat` first.
 */
export async function readBoundedFile(
  file: string,
  cap: number | null = defaultCap,
  assertCurrent: AssertCurrent = () => {},
): Promise<Buffer> {
  assertCap(cap);
  assertCurrent();
  const handle = await open(file, openFlags);
  try {
    const before = await handle.stat();
    const content = reserve(before, cap);
    for (let filled = 0; filled < content.length;) {
      assertCurrent();
      const length = Math.min(chunkSize, content.length - filled);
      const { bytesRead } = await handle.read(content, filled, length);
      if (bytesRead === 0) throw new BatchError('BATCH_SOURCE_CHANGED');
      filled += bytesRead;
    }
    const after = await handle.stat();
    const { bytesRead } = await handle.read(Buffer.alloc(1), 0, 1);
    assertUnchanged(before, after, bytesRead);
    assertCurrent();
    return content;
  } finally {
    await handle.close();
  }
}

export function readBoundedFileSync(file: string, cap: number | null = defaultCap): Buffer {
  assertCap(cap);
  const descriptor = openSync(file, openFlags);
  try {
    const before = fstatSync(descriptor);
    const content = reserve(before, cap);
    for (let filled = 0; filled < content.length;) {
      const bytesRead = readSync(descriptor, content, filled, content.length - filled, null);
      if (bytesRead === 0) throw new BatchError('BATCH_SOURCE_CHANGED');
      filled += bytesRead;
    }
    const after = fstatSync(descriptor);
    assertUnchanged(before, after, readSync(descriptor, Buffer.alloc(1)));
    return content;
  } finally {
    closeSync(descriptor);
  }
}

function assertCap(cap: number | null): void {
  if (cap !== null) assertBatchInteger(cap);
}

function reserve(stat: Stats, cap: number | null): Buffer {
  const isTooLarge = cap !== null && stat.size > cap;
  if (!stat.isFile() || isTooLarge) throw new BatchError('BATCH_ITEM_TOO_LARGE');
  return Buffer.alloc(stat.size);
}

function assertUnchanged(before: Stats, after: Stats, bytesBeyondEnd: number): void {
  const isSame = before.size === after.size && before.mtimeMs === after.mtimeMs;
  if (!isSame || bytesBeyondEnd > 0) throw new BatchError('BATCH_SOURCE_CHANGED');
}
