import { statfsSync } from 'node:fs';
import { errorMessage } from '#shared/errors.ts';

/**
 * Throws if the disk has no room for so many bytes. An update that fills the disk would also keep the running
 * application from saving.
 */
export function requireDiskSpace(directory: string, bytes: number): void {
  const { blocks, bavail, bsize } = statfsSync(directory);
  // Some network file systems do not know their size.
  if (blocks > 0 && bavail * bsize < bytes)
    throw new Error(`ENOSPC: no space left on device for ${bytes} bytes`);
}

export function isDiskFull(error: unknown): boolean {
  return /ENOSPC|EDQUOT/.test(errorMessage(error));
}
