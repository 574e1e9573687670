import { closeSync, fsyncSync, lstatSync, openSync, renameSync } from 'node:fs';
import { CodedError } from '#shared/errors.ts';
import { retryFileOperationSync } from '#platform/system/retry-file-operation.ts';
import { assertClaimPhysicalDirectory, resolveClaimSourcePath } from './source-root.ts';

const retryDelays = [20, 50, 100, 200];
/** Windows reports these while a virus scanner or an indexer holds a file open. */
const transientCodes = ['EBUSY', 'EPERM', 'EACCES'];

interface FileSystem<Result> {
  platform: string;
  rename: (from: string, to: string) => Result;
}

/**
 * Renames a flushed temporary file onto its target. On Windows, transient failures are retried four times,
 * which blocks the process for up to 370 ms. `onPublished` runs as soon as the rename has succeeded.
 */
export function publishClaimFileSync(
  temporary: string,
  target: string,
  onPublished?: () => void,
  system: FileSystem<void> = { platform: process.platform, rename: renameSync },
): void {
  const isWindows = system.platform === 'win32';
  retryFileOperationSync(() => system.rename(temporary, target), {
    delaysMs: isWindows ? retryDelays : [],
    errorCodes: transientCodes,
  });
  onPublished?.();
  // Windows cannot flush a directory, so the renamed file is flushed instead.
  if (isWindows) flushSync(target, 'r+');
}

/** Flushes the directory's entries to disk. On Windows, which cannot do that, it only checks the directory. */
export function syncClaimDirectory(directory: string, platform: string = process.platform): void {
  assertClaimPhysicalDirectory(directory);
  const target = resolveClaimSourcePath(directory);
  if (!lstatSync(target).isDirectory()) throw new CodedError('CLAIM_UNSAFE_PATH');
  if (platform !== 'win32') flushSync(target, 'r');
}

function flushSync(file: string, flags: string): void {
  const descriptor = openSync(file, flags);
  try {
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}
