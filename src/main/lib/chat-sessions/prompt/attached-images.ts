import { inspectImageAttachment } from '#main/lib/files/images/image-attachment.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { toModelImage } from '#platform/agent-sdk/model/model-image.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { Media } from '#shared/messages/media-parts.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import { type ManagedUploads, readImageFile, readManagedImage } from './managed-image.ts';

/** The Messages API takes requests of 32 MB; the rest is for the conversation. */
const maxImagesLength = 24 * 1024 * 1024;

type Image = Pick<Media, 'base64Data' | 'filePath' | 'source'>;

/**
 * Reads the attached images of a message. Annotations refer to them by position, so an unreadable one is
 * replaced by a note. Throws `SDK_INPUT_TOO_LARGE` if they do not fit into one request.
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
  return checkTotalSize(await Promise.all(images.map((image) => readImage(image, uploads))));
}

/**
 * Replaces data URLs with checked Base64 images, and images on the web with the text of their address. The model's server
 * would load them, so an application without access to any server could send data away in an address.
 */
export async function embedUrlImages(
  blocks: readonly ContentBlock[],
  uploads: ManagedUploads,
): Promise<ContentBlock[]> {
  const embedded = blocks.map(async (block): Promise<ContentBlock> => {
    if (block.type !== 'image' || block.source.type !== 'url') return block;
    const { protocol, href } = new URL(block.source.url);
    if (protocol !== 'data:') return { type: 'text', text: `[Image: ${href}]` };
    return readImage({ base64Data: href.slice(href.indexOf(',') + 1) }, uploads);
  });
  return checkTotalSize(await Promise.all(embedded));
}

function checkTotalSize(blocks: ContentBlock[]): ContentBlock[] {
  const length = blocks.reduce((sum, block) => sum + dataLengthOf(block), 0);
  if (length > maxImagesLength) throw new CodedError('SDK_INPUT_TOO_LARGE');
  return blocks;
}

async function readImage(image: Image, uploads: ManagedUploads): Promise<ContentBlock> {
  try {
    const bytes = await readBytes(image, uploads);
    await inspectImageAttachment(bytes);
    const shown = await toModelImage(bytes);
    if (!shown) throw new Error('The image is damaged, too large or in an unsupported format');
    return shown.block;
  } catch (error) {
    createCategoryLogger('Attachments').warn('Failed to read an attached image', {
      error: errorMessage(error),
    });
    return { type: 'text', text: '[An attached image could not be read. Tell the user.]' };
  }
}

function dataLengthOf(block: ContentBlock): number {
  return block.type === 'image' && block.source.type === 'base64' ? block.source.data.length : 0;
}

async function readBytes(image: Image, uploads: ManagedUploads): Promise<Buffer> {
  const { base64Data, filePath, source } = image;
  if (base64Data !== undefined) return Buffer.from(base64Data, 'base64');
  if (!filePath) throw new Error('The image has neither data nor a path');
  return source ? readImageFile(filePath) : readManagedImage(filePath, { uploads });
}
