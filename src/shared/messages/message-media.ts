import { UserMessageAnnotationError } from './annotations/error.ts';
import type { FilePart, ImagePart, Media } from './media-parts.ts';
import type { MessagePart } from './parts.ts';

/** Which of the images that the model sees it is, counted from 0; files and drawings are none of them. */
export interface Numbered {
  imageIndex?: number;
}

export type MediaPart = (ImagePart | FilePart) & Numbered;

/** The attachments of a message by the id that the composer gave them. */
export function mediaParts(parts: readonly MessagePart[]): Map<string, MediaPart> {
  const attachments = new Map<string, MediaPart>();
  for (const [part, number] of numberImages(parts)) {
    if (part.type !== 'data-image' && part.type !== 'data-file') continue;
    const id = part.data.clientAttachmentId;
    if (id === undefined) continue;
    if (id === '' || id.length > 512 || attachments.has(id)) {
      throw new UserMessageAnnotationError('media_identity');
    }
    attachments.set(id, { ...part, ...number });
  }
  return attachments;
}

export function numberImages(parts: readonly MessagePart[]): [MessagePart, Numbered][] {
  let images = 0;
  return parts.map((part) => [part, isModelImage(part) ? { imageIndex: images++ } : {}]);
}

function isModelImage(part: MessagePart): boolean {
  const isImage =
    part.type === 'data-image' ||
    (part.type === 'data-annotation-resource' && part.data.type === 'image');
  return isImage && part.data.mediaType !== 'image/svg+xml';
}

/** Whether there is anything behind the attachment that could be opened. */
export function hasCarrier(media: Media): boolean {
  return Boolean(media.filePath ?? media.base64Data ?? media.url);
}
