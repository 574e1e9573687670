import path from 'node:path';
import { Archive } from '#platform/reader-process/archive.ts';

const maxTextBytes = 1024 * 1024;

/** Returns the text of the archive's first file with that base name, or null if there is none. */
export async function readFileFromZip(zipPath: string, baseName: string): Promise<string | null> {
  const archive = await Archive.open(zipPath);
  const entry = archive.entries.find(
    ({ name }) =>
      path.posix.basename(name.replaceAll('\\', '/')) === baseName && !/[\\/]$/.test(name),
  );
  if (!entry) return null;
  if (entry.size > maxTextBytes) throw new Error(`${baseName} is too large`);
  return (await archive.read(entry)).toString();
}
