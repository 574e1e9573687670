import { readPicture } from '#platform/reader-process/read-picture.ts';
import { readImageType } from '#shared/files/image-type.ts';
import { validatePngIntegrity } from './png-integrity.ts';

interface ImageFormat {
  mediaType: string;
  /** Is "bin" if the format is unknown. */
  extension: string;
}

const mediaTypes: Record<string, string | undefined> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  tiff: 'image/tiff',
  svg: 'image/svg+xml',
};

/** Reads the format from the bytes. The declared media type is used only if they are not recognised. */
export function detectImageFormat(bytes: Uint8Array, declared?: string): ImageFormat {
  const extension = readImageType(bytes) ?? '';
  const mediaType = mediaTypes[extension];
  if (mediaType) return { mediaType, extension };
  return { mediaType: declared ?? 'application/octet-stream', extension: 'bin' };
}

/** Returns the image's format. Throws for a PNG or GIF whose header is sound but whose data is damaged. */
export async function inspectImageAttachment(bytes: Buffer): Promise<ImageFormat> {
  const format = detectImageFormat(bytes);
  validatePngIntegrity(bytes);
  const isSound = format.extension !== 'gif' || (await readPicture('checkPicture', bytes, {}));
  if (!isSound) throw new Error('The GIF image is damaged');
  return format;
}
