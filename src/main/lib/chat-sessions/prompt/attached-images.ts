import { readFile, stat } from 'node:fs/promises';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isImageTooLarge, toModelImage } from '#platform/agent-sdk/model/model-image.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { Media } from '#shared/messages/media-parts.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import { type ManagedUploads, resolveManagedImage } from './managed-image.ts';

const log = createCategoryLogger('Attachments');

/** The Messages API takes requests of 32 MB; the rest is for the conversation. */
const maxImagesLength = 24 * 1024 * 1024;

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
    const shown = toModelImage(await readBytes(image, uploads));
    if (!shown) throw new Error('It is damaged, too large or of another format');
    return shown.block;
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
  if (base64Data !== undefined) return Buffer.from(base64Data, 'base64');
  if (!filePath) throw new Error('There is nothing behind the image');
  const file = source ? filePath : await resolveManagedImage(filePath, uploads);
  const { size } = await stat(file);
  if (isImageTooLarge(size)) throw new Error('The image is too large');
  return readFile(file);
}
