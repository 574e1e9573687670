import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { retryFileOperationSync } from '#main/lib/system/retry-file-operation.ts';

/**
 * Replaces a private file atomically. It is synchronous so that nothing in this process can come between the
 * caller's read and the write. If `beforeRename` throws, the file is untouched.
 */
export function replaceFileSync(
  file: string,
  data: string | Uint8Array,
  beforeRename?: () => void,
): void {
  const directory = path.dirname(file);
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const temporary = path.join(directory, `.${path.basename(file)}.${randomUUID()}.tmp`);
  try {
    writeFileSync(temporary, data, { flag: 'wx', mode: 0o600, flush: true });
    beforeRename?.();
    retryFileOperationSync(() => renameSync(temporary, file));
  } finally {
    rmSync(temporary, { force: true });
  }
}
