import { readFile, stat } from 'node:fs/promises';
import { imageSize } from 'image-size';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { Media } from '#shared/messages/media-parts.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import { type ManagedUploads, resolveManagedImage } from './managed-image.ts';

const log = createCategoryLogger('Attachments');

/** What the Messages API takes for one image, as Base64. */
const maxImageLength = 5 * 1024 * 1024;
/** It takes requests of 32 MB; the rest is for the conversation. */
const maxImagesLength = 24 * 1024 * 1024;
const mediaTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
};

type Image = Pick<Media, 'base64Data' | 'filePath' | 'source'>;

/**
 * The images of a message for the model. Annotations count them in this order, so one that cannot be shown
 * leaves a note in its place. Fails when they are too large for one message.
 */
export async function readAttachedImages(
  parts: readonly UserMessagePart[],
  uploads: ManagedUploads,
): Promise<ContentBlock[]> {
  const images = parts.flatMap((part) => {
    const isImage =
      part.type === 'data-image' ||
      (part.type === 'data-annotation-resource' && part.data.type === 'image');
    return isImage && part.data.mediaType !== 'image/svg+xml' ? [part.data] : [];
  });
  const blocks = await Promise.all(images.map((image) => readImage(image, uploads)));
  const length = blocks.reduce((sum, block) => sum + dataLengthOf(block), 0);
  if (length > maxImagesLength) throw new CodedError('SDK_INPUT_TOO_LARGE');
  return blocks;
}

async function readImage(image: Image, uploads: ManagedUploads): Promise<ContentBlock> {
  try {
    const bytes = await readBytes(image, uploads);
    const mediaType = mediaTypes[imageSize(bytes).type ?? ''];
    if (!mediaType) throw new Error('The format is not supported');
    const data = bytes.toString('base64');
    return { type: 'image', source: { type: 'base64', media_type: mediaType, data } };
  } catch (error) {
    log.warn('An attached image is not shown to the model', { error: errorMessage(error) });
    return { type: 'text', text: '[An attached image could not be read. Tell the user.]' };
  }
}

function dataLengthOf(block: ContentBlock): number {
  return block.type === 'image' && block.source.type === 'base64' ? block.source.data.length : 0;
}

async function readBytes(image: Image, uploads: ManagedUploads): Promise<Buffer> {
  const { base64Data, filePath, source } = image;
  if (base64Data !== undefined) {
    if (base64Data.length > maxImageLength) throw new Error('The image is too large');
    return Buffer.from(base64Data, 'base64');
  }
  if (!filePath) throw new Error('There is nothing behind the image');
  const file = source ? filePath : await resolveManagedImage(filePath, uploads);
  const { size } = await stat(file);
  if ((size * 4) / 3 > maxImageLength) throw new Error('The image is too large');
  return readFile(file);
}
