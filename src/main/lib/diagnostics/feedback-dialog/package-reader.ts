import type { Readable } from 'node:stream';
import yauzl, { type Entry } from 'yauzl';
import { decodeText } from '#shared/decode-text.ts';
import { CodedError } from '#shared/errors.ts';

/** As much as somebody reads here. The whole package can be opened in another program. */
const maxShownBytes = 512 * 1024;

interface PackagedText {
  /** Null for a file that holds no text. */
  text: string | null;
  isCut: boolean;
}

/** Lists what a diagnostic package contains. */
export async function listPackagedFiles(
  zipPath: string,
): Promise<{ name: string; size: number }[]> {
  const zip = await yauzl.openPromise(zipPath);
  try {
    const files: { name: string; size: number }[] = [];
    for await (const { fileName: name, uncompressedSize: size } of zip.eachEntry()) {
      files.push({ name, size });
    }
    return files;
  } finally {
    zip.close();
  }
}

/** Returns the beginning of a packaged file. */
export async function readPackagedText(zipPath: string, name: string): Promise<PackagedText> {
  const zip = await yauzl.openPromise(zipPath);
  try {
    for await (const entry of zip.eachEntry()) {
      if (entry.fileName === name)
        return await readText(await zip.openReadStreamPromise(entry), entry);
    }
    throw new CodedError('FEEDBACK_PACKAGE_FILE_MISSING');
  } finally {
    zip.close();
  }
}

async function readText(content: Readable, entry: Entry): Promise<PackagedText> {
  const chunks: Buffer[] = [];
  let length = 0;
  // Leaving the loop also ends the stream.
  for await (const chunk of content as AsyncIterable<Buffer>) {
    chunks.push(chunk);
    length += chunk.length;
    if (length >= maxShownBytes) break;
  }
  const bytes = Buffer.concat(chunks).subarray(0, maxShownBytes);
  const isCut = entry.uncompressedSize > maxShownBytes;
  return { text: bytes.includes(0) ? null : await decodeText(bytes, { isCut }), isCut };
}
