import type { FileHandle } from 'node:fs/promises';
import { open } from 'node:fs/promises';
import { ReferenceKitCreateError } from './errors.ts';

const ASSET_COPY_BUFFER_BYTES = 1024 * 1024;

/**
 * Copies the first `size` bytes of an open file into a new one. `check` throws once the copy is no longer wanted. What was
 * added to the source since its size was taken stays out; a source that has shrunk fails the copy.
 */
export async function copyPersonalAssetFromHandle(
  source: Pick<FileHandle, 'read'>,
  target: string,
  size: number,
  check: () => void,
): Promise<void> {
  const file = await open(target, 'wx', 0o600);
  try {
    const buffer = Buffer.alloc(Math.min(ASSET_COPY_BUFFER_BYTES, size));
    for (let position = 0; position < size;) {
      check();
      const wanted = Math.min(buffer.length, size - position);
      const { bytesRead } = await source.read(buffer, 0, wanted, position);
      if (bytesRead === 0) {
        throw new ReferenceKitCreateError('save_failed', 'A file became shorter during the copy.');
      }
      for (let written = 0; written < bytesRead;) {
        check();
        const { bytesWritten } = await file.write(
          buffer,
          written,
          bytesRead - written,
          position + written,
        );
        if (bytesWritten === 0) {
          throw new ReferenceKitCreateError('save_failed', 'A file could not be copied.');
        }
        written += bytesWritten;
      }
      position += bytesRead;
    }
    await file.sync();
  } finally {
    await file.close();
  }
}
