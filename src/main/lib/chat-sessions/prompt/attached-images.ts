import { readFile, stat } from 'node:fs/promises';
import { imageSize } from 'image-size';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';

const log = createCategoryLogger('Attachments');

/** What the Messages API takes for one image, as Base64. */
const maxImageLength = 5 * 1024 * 1024;
const mediaTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
};

/**
 * The images of a message for the model. Annotations count them in this order, so one that cannot be shown
 * leaves a note in its place.
 */
export async function readAttachedImages(
  parts: readonly UserMessagePart[],
): Promise<ContentBlock[]> {
  const images = parts.flatMap((part) => {
    const isImage =
      part.type === 'data-image' ||
      (part.type === 'data-annotation-resource' && part.data.type === 'image');
    return isImage && part.data.mediaType !== 'image/svg+xml' ? [part.data] : [];
  });
  return Promise.all(images.map(readImage));
}

async function readImage(image: {
  base64Data?: string;
  filePath?: string;
  filename?: string;
}): Promise<ContentBlock> {
  try {
    const bytes = await readBytes(image);
    const mediaType = mediaTypes[imageSize(bytes).type ?? ''];
    if (!mediaType) throw new Error('The format is not supported');
    const data = bytes.toString('base64');
    return { type: 'image', source: { type: 'base64', media_type: mediaType, data } };
  } catch (error) {
    log.warn('An attached image is not shown to the model', { error: errorMessage(error) });
    return { type: 'text', text: '[An attached image could not be read. Tell the user.]' };
  }
}

async function readBytes(image: { base64Data?: string; filePath?: string }): Promise<Buffer> {
  const { base64Data, filePath } = image;
  if (base64Data !== undefined) {
    if (base64Data.length > maxImageLength) throw new Error('The image is too large');
    return Buffer.from(base64Data, 'base64');
  }
  if (!filePath) throw new Error('There is nothing behind the image');
  const { size } = await stat(filePath);
  if ((size * 4) / 3 > maxImageLength) throw new Error('The image is too large');
  return readFile(filePath);
}
