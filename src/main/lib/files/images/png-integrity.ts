import { crc32 } from 'node:zlib';

const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
/** A chunk's length, type and checksum take four bytes each. */
const chunkOverhead = 12;

/** Throws if a PNG file is damaged, which decoders tolerate in part. Other data is not checked. */
export function validatePngIntegrity(bytes: Buffer): void {
  if (!bytes.subarray(0, signature.length).equals(signature)) return;
  let hasData = false;
  for (let start = signature.length; start + chunkOverhead <= bytes.length;) {
    const length = bytes.readUInt32BE(start);
    const end = start + chunkOverhead + length;
    if (end > bytes.length) throw new Error('Truncated PNG chunk');
    const type = bytes.toString('latin1', start + 4, start + 8);
    const isInPlace =
      start === signature.length ? type === 'IHDR' && length === 13 : type !== 'IHDR';
    if (!isInPlace) throw new Error('Invalid PNG header');
    if (crc32(bytes.subarray(start + 4, end - 4)) !== bytes.readUInt32BE(end - 4)) {
      throw new Error('Invalid PNG chunk CRC');
    }
    if (type === 'IEND') {
      if (length !== 0 || end !== bytes.length || !hasData) throw new Error('Invalid PNG end');
      return;
    }
    hasData ||= type === 'IDAT';
    start = end;
  }
  throw new Error('Missing PNG end');
}
