import { closeSync, createReadStream, openSync, readSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { brotliDecompressSync, createBrotliDecompress } from 'node:zlib';
import { readSignedDocument } from '#platform/system/signed-document.ts';
import { type VersionManifest, versionManifestSchema } from '#shared/updates/release.ts';

// A package starts with the length of its manifest, as a line of text. The signed manifest follows, and then the contents
// of the files in its order, both compressed with Brotli. A delta has only those contents that the base version lacks,
// compressed with zstd and the base version's other files as the dictionary.

export interface OpenedPackage {
  manifest: VersionManifest;
  /** The signed manifest, which becomes the install record. */
  record: string;
  /** The position of the compressed contents. */
  start: number;
}

const maxRecordBytes = 16 * 1024 * 1024;
/** The default of streams is 16 kB, and each piece costs a change of threads. */
export const pieceBytes = 1024 * 1024;

/** Reads the manifest. Throws if its signature is wrong. */
export async function openPackage(file: string, publicKey: string): Promise<OpenedPackage> {
  const handle = await open(file, 'r');
  try {
    const { buffer: head } = await handle.read(Buffer.alloc(16), 0, 16, 0);
    const [, digits] = /^(\d+)\n/.exec(head.toString('latin1')) ?? [];
    const length = Number(digits);
    if (!digits || length > maxRecordBytes) throw new Error('The package has no valid signature');
    const position = digits.length + 1;
    const { buffer: compressed } = await handle.read(Buffer.alloc(length), 0, length, position);
    const options = { maxOutputLength: maxRecordBytes };
    const record = brotliDecompressSync(compressed, options).toString();
    const manifest = versionManifestSchema.parse(readSignedDocument(record, publicKey));
    return { manifest, record, start: position + length };
  } finally {
    await handle.close();
  }
}

/** Returns the contents of all files in the order of the manifest. */
export function readFullContents(file: string, start: number): AsyncIterable<Buffer> {
  const source = createReadStream(file, { start, highWaterMark: pieceBytes });
  const contents = createBrotliDecompress({ chunkSize: pieceBytes });
  source.once('error', (error) => contents.destroy(error));
  return source.pipe(contents);
}

/** Yields the content of a file. A piece is valid until the next one, because fresh memory costs more than reading. */
export function* readPieces(file: string, size: number): Generator<Uint8Array> {
  const buffer = Buffer.allocUnsafe(Math.min(size, pieceBytes));
  const descriptor = openSync(file, 'r');
  try {
    for (let length: number; (length = readSync(descriptor, buffer)) > 0;)
      yield buffer.subarray(0, length);
  } finally {
    closeSync(descriptor);
  }
}
