import { constants } from 'node:fs';
import { lstat, open } from 'node:fs/promises';
import path from 'node:path';

/** Reads the file that lists the parts of the product which are applications. Throws if a link or a device is in its place. */
export async function readJson(file: string, maxBytes = Infinity): Promise<unknown> {
  const directory = await lstat(path.dirname(file)).catch(() => undefined);
  if (!directory?.isDirectory()) {
    throw new Error('Host integration registry directory is not trusted');
  }
  const untrusted = 'Host integration registry file is not trusted';
  const stats = await lstat(file).catch(() => undefined);
  if (!stats?.isFile() || stats.size > maxBytes) throw new Error(untrusted);
  // Somebody may put a link or a pipe there after the test.
  const handle = await open(file, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    if (!(await handle.stat()).isFile()) throw new Error(untrusted);
    const content = await handle.readFile();
    if (content.length > maxBytes) throw new Error('Host integration registry file is too large');
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(content));
  } finally {
    await handle.close();
  }
}
