import { promisify } from 'node:util';
import { crc32, deflateRaw } from 'node:zlib';
import { Zip, type ZipInputFile } from 'fflate';

const deflate = promisify(deflateRaw);
/** Receivers take a file that shrinks more than this for an attack on their memory. */
const maxCompressionRatio = 100;
const methods = { store: 0, deflate: 8 };

/** Packs the entries into a zip archive, in their order. An entry that compresses too well is stored as it is. */
export async function generateDiagnosticArchive(
  entries: ReadonlyMap<string, Uint8Array<ArrayBuffer>>,
): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  const zip = new Zip((error, chunk) => {
    if (error) throw error;
    chunks.push(chunk);
  });
  for (const [filename, content] of entries) {
    const deflated = await deflate(content);
    const isStored = content.length > deflated.length * maxCompressionRatio;
    const compression = isStored ? methods.store : methods.deflate;
    const file: ZipInputFile = { filename, size: content.length, crc: crc32(content), compression };
    zip.add(file);
    file.ondata?.(null, isStored ? content : deflated, true);
  }
  zip.end();
  return Buffer.concat(chunks);
}
