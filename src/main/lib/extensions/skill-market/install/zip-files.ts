import path from 'node:path';
import { text } from 'node:stream/consumers';
import { decodeEntryFileName } from '#main/lib/system/zip-entry-names.ts';

const maxTextBytes = 1024 * 1024;

/** Returns the text of the archive's first file with that base name, or null if there is none. */
export async function readFileFromZip(zipPath: string, baseName: string): Promise<string | null> {
  const { default: yauzl } = await import('yauzl');
  const zip = await yauzl.openPromise(zipPath);
  try {
    for await (const entry of zip.eachEntry()) {
      const name = decodeEntryFileName(entry).replaceAll('\\', '/');
      if (name.endsWith('/') || path.posix.basename(name) !== baseName) continue;
      if (entry.uncompressedSize > maxTextBytes) throw new Error(`${baseName} is too large`);
      return await text(await zip.openReadStreamPromise(entry));
    }
    return null;
  } finally {
    zip.close();
  }
}
