import { chmod, readdir, rm, stat, utimes } from 'node:fs/promises';
import path from 'node:path';

const maxUnusedMs = 30 * 24 * 60 * 60_000;

/** Keeps users from changing a copy, because nothing would reach the original. Programs offer to save it elsewhere. */
export function makeReadOnly(copy: string): Promise<void> {
  return chmod(copy, 0o400);
}

/** Keeps copies from being removed for another month. Missing ones are ignored. */
export async function markAsUsed(...copies: string[]): Promise<void> {
  const now = new Date();
  await Promise.all(copies.map((copy) => utimes(copy, now, now).catch(() => {})));
}

/** Removes the files and folders that have not been marked as used for a month. */
export async function removeUnusedCopies(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    const copy = path.join(folder, name);
    // Another window may have removed it.
    const { mtimeMs } = await stat(copy).catch(() => ({ mtimeMs: Infinity }));
    if (mtimeMs > Date.now() - maxUnusedMs) continue;
    // On Windows, a program may still hold it. It is tried again when the next file is shown.
    await rm(copy, { recursive: true, force: true }).catch(() => {});
  }
}
