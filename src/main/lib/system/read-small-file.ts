import { constants } from 'node:fs';
import { open } from 'node:fs/promises';

/**
 * Returns the text of a file that an agent's command may have written, or undefined for anything else than a regular file
 * of at most `maxBytes`. Never follows a link, and never waits for the other end of a pipe.
 */
export async function readSmallFile(file: string, maxBytes: number): Promise<string | undefined> {
  const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
  const handle = await open(file, flags).catch(() => undefined);
  try {
    const stats = await handle?.stat();
    if (!handle || !stats?.isFile() || stats.size > maxBytes) return undefined;
    const bytes = await handle.readFile();
    // The file may have grown since.
    return bytes.length > maxBytes ? undefined : bytes.toString('utf8');
  } finally {
    await handle?.close();
  }
}
