import { readPicture } from '#platform/reader-process/read-picture.ts';
import { readImageFormat } from '#shared/files/image-type.ts';
import { validatePngIntegrity } from './png-integrity.ts';

interface ImageFormat {
  mediaType: string;
  /** Is "bin" if the format is unknown. */
  extension: string;
}

/** Reads the format from the bytes. The declared media type is used only if they are not recognised. */
export function detectImageFormat(bytes: Uint8Array, declared?: string): ImageFormat {
  const unknown = { mediaType: declared ?? 'application/octet-stream', extension: 'bin' };
  return readImageFormat(bytes) ?? unknown;
}

/** Returns the image's format. Throws for a PNG or GIF whose header is sound but whose data is damaged. */
export async function inspectImageAttachment(bytes: Buffer): Promise<ImageFormat> {
  const format = detectImageFormat(bytes);
  validatePngIntegrity(bytes);
  const isSound = format.extension !== 'gif' || (await readPicture('checkPicture', bytes, {}));
  if (!isSound) throw new Error('The GIF image is damaged');
  return format;
}
