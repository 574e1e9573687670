interface ImageType {
  mediaType: string;
  extension: string;
}

/** The number of bytes at the beginning of a file that tell its type. */
export const signatureLength = 12;

const signatures: (ImageType & { matches: (bytes: Buffer) => boolean })[] = [
  { mediaType: 'image/jpeg', extension: 'jpg', matches: startsWith('ffd8ff') },
  { mediaType: 'image/png', extension: 'png', matches: startsWith('89504e470d0a1a0a') },
  {
    mediaType: 'image/gif',
    extension: 'gif',
    matches: (bytes) => /^GIF8[79]a/.test(bytes.toString('latin1', 0, 6)),
  },
  {
    mediaType: 'image/webp',
    extension: 'webp',
    matches: (bytes) => /^RIFF[^]{4}WEBP/.test(bytes.toString('latin1', 0, 12)),
  },
  { mediaType: 'image/bmp', extension: 'bmp', matches: startsWith('424d') },
];

/** Returns the type of an image by its first bytes, or undefined if they are none of a known format. */
export function detectImageSignature(bytes: Uint8Array): ImageType | undefined {
  const head = Buffer.from(bytes.buffer, bytes.byteOffset, Math.min(bytes.length, signatureLength));
  const found = signatures.find(({ matches }) => matches(head));
  return found && { mediaType: found.mediaType, extension: found.extension };
}

function startsWith(hex: string): (bytes: Buffer) => boolean {
  return (bytes) => bytes.toString('hex').startsWith(hex);
}
