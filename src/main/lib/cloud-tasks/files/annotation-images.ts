import { readPicture } from '#platform/reader-process/read-picture.ts';
import { commonImageTypes } from '#shared/files/image-type.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';

const maxImageSide = 16_384;
const maxImagePixels = 40_000_000;

/** Reads type and size from the bytes. Throws `INVALID_ATTACHMENT` unless the image can be shown. */
export async function inspectCloudAnnotationImage(
  bytes: Uint8Array,
): Promise<{ mediaType: string; width: number; height: number }> {
  const { type = '', width = 0, height = 0 } = (await readPicture('pictureSize', bytes, {})) ?? {};
  const mediaType = commonImageTypes[type];
  const hasBearableSize =
    Math.min(width, height) > 0 &&
    Math.max(width, height) <= maxImageSide &&
    width * height <= maxImagePixels;
  if (!mediaType || !hasBearableSize) throw new CloudTaskError('INVALID_ATTACHMENT');
  return { mediaType, width, height };
}
