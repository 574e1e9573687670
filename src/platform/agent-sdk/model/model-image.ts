import type { ModelImage } from '#platform/reader-process/picture-requests.ts';
import { readPicture } from '#platform/reader-process/read-picture.ts';

const maxSourceBytes = 64 * 1024 * 1024;

/**
 * Returns the image, given as bytes or as a path, in a form that servers accept: upright, scaled down and compressed as
 * needed. Returns undefined for a damaged or unsupported image, which would make every later request of the conversation
 * fail.
 */
export async function toModelImage(
  source: string | Uint8Array,
  signal?: AbortSignal,
): Promise<ModelImage | undefined> {
  if (typeof source !== 'string' && isImageTooLarge(source.length)) return undefined;
  return readPicture('modelImage', source, {}, { signal });
}

/** Returns whether a file is too large to be read into memory for scaling. */
export function isImageTooLarge(byteCount: number): boolean {
  return byteCount > maxSourceBytes;
}
