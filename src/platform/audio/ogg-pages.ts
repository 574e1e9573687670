import { AudioCodecError } from './codec-error.ts';

export const FIRST_FLAG = 0x02;
export const LAST_FLAG = 0x04;
const HEADER_BYTES = 27;
const CRC_OFFSET = 22;
const MAX_COMMENTS = 256;
/** Opus streams count in 48 kHz samples, whatever their input rate. */
export const PRE_SKIP = 312;

export interface OggPage {
  /** The bytes of header and body. */
  readonly length: number;
  readonly flags: number;
  readonly granule: number;
  readonly serial: number;
  readonly sequence: number;
  /** Views of the page's bytes. */
  readonly packets: readonly Uint8Array[];
}

export function invalidOgg(cause?: unknown): AudioCodecError {
  return new AudioCodecError('AUDIO_INPUT', 'Ogg Opus 流结构不合法', cause);
}

/** Reads the page that starts at the first byte. Throws unless its packets end with it. */
export function readOggPage(bytes: Uint8Array): OggPage {
  if (bytes.length < HEADER_BYTES || !startsWith(bytes, 'OggS') || bytes[4] !== 0)
    throw invalidOgg();
  const bodyStart = HEADER_BYTES + bytes[26]!;
  const lacing = bytes.subarray(HEADER_BYTES, bodyStart);
  const length = bodyStart + lacing.reduce((sum, value) => sum + value, 0);
  // The last packet would go on in the next page if its last lacing value were 255.
  if (lacing.length === 0 || lacing.at(-1) === 255 || length > bytes.length) throw invalidOgg();

  const page = bytes.subarray(0, length);
  const header = viewOf(page);
  const flags = page[5]!;
  const granule = header.getBigUint64(6, true);
  if (
    header.getUint32(CRC_OFFSET, true) !== checksum(page) ||
    (flags & ~(FIRST_FLAG | LAST_FLAG)) !== 0 ||
    granule > 0x7fff_ffff_ffff_ffffn
  )
    throw invalidOgg();

  const packets: Uint8Array[] = [];
  let start = bodyStart;
  let end = bodyStart;
  for (const value of lacing) {
    end += value;
    if (value === 255) continue;
    packets.push(page.subarray(start, end));
    start = end;
  }
  return {
    length,
    flags,
    granule: Number(granule),
    serial: header.getUint32(14, true),
    sequence: header.getUint32(18, true),
    packets,
  };
}

/** Throws unless the packet describes mono speech at 16 kHz with our encoder's lookahead. */
export function assertOpusHead(packet: Uint8Array): void {
  const fields = viewOf(packet);
  const isValid =
    packet.length === 19 &&
    startsWith(packet, 'OpusHead') &&
    packet[8] === 1 &&
    packet[9] === 1 &&
    fields.getUint16(10, true) === PRE_SKIP &&
    fields.getUint32(12, true) === 16_000 &&
    fields.getInt16(16, true) === 0 &&
    packet[18] === 0;
  if (!isValid) throw invalidOgg();
}

/** Throws unless the packet is a list of comments. With `allowZeroPadding`, zeros may follow them. */
export function assertOpusTags(packet: Uint8Array, allowZeroPadding = false): void {
  if (packet.length < 16 || !startsWith(packet, 'OpusTags')) throw invalidOgg();
  const fields = viewOf(packet);
  const vendorLength = fields.getUint32(8, true);
  if (vendorLength > packet.length - 16) throw invalidOgg();
  let offset = 12 + vendorLength;
  const comments = fields.getUint32(offset, true);
  if (comments > MAX_COMMENTS) throw invalidOgg();
  offset += 4;
  for (let i = 0; i < comments; i++) {
    if (offset + 4 > packet.length) throw invalidOgg();
    offset += 4 + fields.getUint32(offset, true);
    if (offset > packet.length) throw invalidOgg();
  }
  const rest = packet.subarray(offset);
  if (allowZeroPadding ? rest.some((byte) => byte !== 0) : rest.length > 0) throw invalidOgg();
}

function startsWith(bytes: Uint8Array, magic: string): boolean {
  return Array.from(magic).every((letter, i) => bytes[i] === letter.charCodeAt(0));
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

/** Returns the page's CRC-32 with its own field counted as zero. Ogg reflects and inverts nothing. */
function checksum(page: Uint8Array): number {
  let crc = 0;
  for (let i = 0; i < page.length; i++) {
    const isOwnField = i >= CRC_OFFSET && i < CRC_OFFSET + 4;
    crc ^= (isOwnField ? 0 : page[i]!) << 24;
    for (let bit = 0; bit < 8; bit++) crc = crc & 0x8000_0000 ? (crc << 1) ^ 0x04c1_1db7 : crc << 1;
  }
  return crc >>> 0;
}
