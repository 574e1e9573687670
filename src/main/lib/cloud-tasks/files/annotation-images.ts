import * as z from 'zod';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { commonImageTypes } from '#shared/files/image-type.ts';
import { isRecord } from '#shared/json.ts';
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

const rectangleSchema = z.object({
  x: z.number().nonnegative(),
  y: z.number().nonnegative(),
  width: z.number().positive(),
  height: z.number().positive(),
});
const mappingSchema = z.object({
  coordinateSpace: z.string().regex(/\S/),
  coverage: rectangleSchema,
  imageRect: rectangleSchema.optional(),
});

/**
 * Checks which part of a page or document an annotation's image shows. A mapping without a coordinate space passes. Throws
 * `PROTOCOL_UNSUPPORTED` if a rectangle is invalid or lies outside the image.
 */
export function validateMapping(
  mapping: unknown,
  image: { width: number; height: number } | undefined,
  allowWithoutImage = false,
): void {
  if (!isRecord(mapping) || !Object.hasOwn(mapping, 'coordinateSpace')) return;
  const { data } = mappingSchema.safeParse(mapping);
  const { x, y, width, height } = data?.imageRect ?? { x: 0, y: 0, width: 0, height: 0 };
  const isInside = image
    ? x + width <= image.width && y + height <= image.height
    : allowWithoutImage;
  if (!data || !isInside) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
}
