const headerLength = 13;
const descriptorLength = 9;
const extensionBlock = 0x21;
const imageBlock = 0x2c;

/** Returns whether a GIF has at least one frame with a width and a height. */
export function hasRenderableGifFrame(bytes: Buffer): boolean {
  if (bytes.length < headerLength || !/^GIF8[79]a/.test(bytes.toString('latin1', 0, 6)))
    return false;
  let offset = headerLength + colorTableLength(bytes[10]!);
  for (;;) {
    const block = bytes[offset++];
    if (block === imageBlock && offset + descriptorLength <= bytes.length) {
      if (bytes.readUInt16LE(offset + 4) > 0 && bytes.readUInt16LE(offset + 6) > 0) return true;
      offset += descriptorLength + colorTableLength(bytes[offset + 8]!);
    } else if (block !== extensionBlock) return false;
    // One byte precedes the data: an extension's label, or an image's code size.
    offset = skipSubBlocks(bytes, offset + 1);
  }
}

function colorTableLength(flags: number): number {
  return flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0;
}

function skipSubBlocks(bytes: Buffer, start: number): number {
  let offset = start;
  while (bytes[offset]) offset += bytes[offset]! + 1;
  return offset + 1;
}
