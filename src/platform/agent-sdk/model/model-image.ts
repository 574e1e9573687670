import { imageSize } from 'image-size';
import type { ImageBlock } from '#shared/model-api/messages.ts';

/** Base64 characters that the Messages API takes for one image. */
const maxImageLength = 5 * 1024 * 1024;
/** Pixels on one side. */
const maxImageSide = 8000;
const mediaTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
};

export interface ModelImage {
  block: ImageBlock;
  width: number;
  height: number;
}

/**
 * The image as the model can see it. Undefined for one that servers refuse: in a conversation it would make every
 * further request fail. The bytes tell its type, whatever its sender says.
 */
export function toModelImage(bytes: Buffer): ModelImage | undefined {
  if (isImageTooLarge(bytes.length)) return undefined;
  const { type = '', width = 0, height = 0 } = measure(bytes) ?? {};
  const mediaType = mediaTypes[type];
  if (!mediaType || Math.max(width, height) > maxImageSide) return undefined;
  const data = bytes.toString('base64');
  const source = { type: 'base64' as const, media_type: mediaType, data };
  return { block: { type: 'image', source }, width, height };
}

/** For files, which need not be read then. */
export function isImageTooLarge(byteCount: number): boolean {
  return Math.ceil(byteCount / 3) * 4 > maxImageLength;
}

function measure(bytes: Buffer): ReturnType<typeof imageSize> | undefined {
  try {
    return imageSize(bytes);
  } catch {
    // Not an image, or a damaged one.
    return undefined;
  }
}
