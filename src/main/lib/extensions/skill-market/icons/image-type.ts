export interface ImageType {
  extension: string;
  mimeType: string;
}

/** What the files begin with, in hexadecimal. */
const types: { extension: string; mimeType: string; signature: RegExp }[] = [
  { extension: 'png', mimeType: 'image/png', signature: /^89504e470d0a1a0a/ },
  { extension: 'jpg', mimeType: 'image/jpeg', signature: /^ffd8ff/ },
  { extension: 'gif', mimeType: 'image/gif', signature: /^474946383[79]61/ },
  { extension: 'webp', mimeType: 'image/webp', signature: /^52494646.{8}57454250/ },
  { extension: 'ico', mimeType: 'image/x-icon', signature: /^00000100/ },
];

/** Returns the type of an image that cannot hold scripts, by its content. */
export function detectImageType(bytes: Uint8Array): ImageType | undefined {
  const start = Buffer.from(bytes.subarray(0, 16)).toString('hex');
  return types.find(({ signature }) => signature.test(start));
}
