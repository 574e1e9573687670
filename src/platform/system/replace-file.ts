import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { cutText } from '#shared/cut-text.ts';
import { retryFileOperationSync } from './retry-file-operation.ts';

/**
 * Replaces a file atomically, by default a private one. It is synchronous so that nothing in this process can come
 * between the caller's read and the write. If `beforePublish` throws, the file is untouched.
 */
export function replaceFileSync(
  file: string,
  data: string | Uint8Array,
  { mode = 0o600, beforePublish }: { mode?: number; beforePublish?: () => void } = {},
): void {
  const directory = path.dirname(file);
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  // File systems allow a name of 255 bytes, and a Chinese character takes three.
  const temporary = path.join(
    directory,
    `.${cutText(path.basename(file), 70)}.${randomUUID()}.tmp`,
  );
  try {
    writeFileSync(temporary, data, { flag: 'wx', mode, flush: true });
    beforePublish?.();
    retryFileOperationSync(() => renameSync(temporary, file));
  } finally {
    rmSync(temporary, { force: true });
  }
}
