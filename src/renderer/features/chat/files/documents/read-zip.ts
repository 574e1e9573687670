/** Limits the total size of all entries read, as a guard against ZIP bombs. */
const maxUnpackedSize = 60 * 1024 * 1024;

/** Reads one entry of a ZIP archive. Returns undefined if there is no such entry. */
export type ReadEntry = (name: string) => Promise<string | undefined>;

export function readZip(bytes: Uint8Array<ArrayBuffer>): ReadEntry {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const places = readDirectory(bytes, view);
  let unpackedSize = 0;
  // The total is counted because a small archive can refer to one entry many times.
  const count = (length: number): void => {
    unpackedSize += length;
    if (unpackedSize > maxUnpackedSize) throw new Error('The document is too large');
  };
  return async (name) => {
    const place = places.get(name);
    if (!place) return undefined;
    const { offset, size, isDeflated } = place;
    const start =
      offset + 30 + view.getUint16(offset + 26, true) + view.getUint16(offset + 28, true);
    const packed = bytes.subarray(start, start + size);
    if (!isDeflated) count(packed.length);
    return new TextDecoder().decode(isDeflated ? await inflate(packed, count) : packed);
  };
}

interface Place {
  offset: number;
  size: number;
  isDeflated: boolean;
}

function readDirectory(bytes: Uint8Array, view: DataView): Map<string, Place> {
  let end = bytes.length - 22;
  while (end >= 0 && view.getUint32(end, true) !== 0x06054b50) end -= 1;
  if (end < 0) throw new Error('This is no ZIP archive');
  const places = new Map<string, Place>();
  let position = view.getUint32(end + 16, true);
  for (let count = view.getUint16(end + 10, true); count > 0; count -= 1) {
    const nameLength = view.getUint16(position + 28, true);
    const name = new TextDecoder().decode(
      bytes.subarray(position + 46, position + 46 + nameLength),
    );
    places.set(name, {
      isDeflated: view.getUint16(position + 10, true) === 8,
      size: view.getUint32(position + 20, true),
      offset: view.getUint32(position + 42, true),
    });
    const otherLengths = view.getUint16(position + 30, true) + view.getUint16(position + 32, true);
    position += 46 + nameLength + otherLengths;
  }
  return places;
}

async function inflate(
  packed: Uint8Array<ArrayBuffer>,
  count: (length: number) => void,
): Promise<Uint8Array> {
  const stream = new DecompressionStream('deflate-raw');
  const writer = stream.writable.getWriter();
  // Errors of a damaged archive surface on the reading side below.
  writer
    .write(packed)
    .then(() => writer.close())
    .catch(() => {});
  const pieces: Uint8Array[] = [];
  let size = 0;
  const reader = stream.readable.getReader();
  for (let next = await reader.read(); !next.done; next = await reader.read()) {
    pieces.push(next.value);
    size += next.value.length;
    count(next.value.length);
  }
  const whole = new Uint8Array(size);
  let position = 0;
  for (const piece of pieces) {
    whole.set(piece, position);
    position += piece.length;
  }
  return whole;
}
