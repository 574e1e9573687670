import { UserMessageAnnotationError } from './annotations/error.ts';
import type { FilePart, ImagePart, Media } from './media-parts.ts';
import type { MessagePart } from './parts.ts';

/** Holds an image's zero-based position among those that the model sees. Files and SVG images have none. */
export interface Numbered {
  imageIndex?: number;
}

export type MediaPart = (ImagePart | FilePart) & Numbered;

/** Returns a message's attachments by their client attachment id. */
export function mediaParts(parts: readonly MessagePart[]): Map<string, MediaPart> {
  const attachments = new Map<string, MediaPart>();
  for (const [part, number] of numberImages(parts)) {
    if (part.type !== 'data-image' && part.type !== 'data-file') continue;
    const id = part.data.clientAttachmentId;
    if (id === undefined) continue;
    if (!isAttachmentId(id) || attachments.has(id)) {
      throw new UserMessageAnnotationError('media_identity');
    }
    attachments.set(id, { ...part, ...number });
  }
  return attachments;
}

function isAttachmentId(id: unknown): id is string {
  return typeof id === 'string' && id !== '' && id.length <= 512;
}

export function numberImages<Part extends MessagePart>(parts: readonly Part[]): [Part, Numbered][] {
  let images = 0;
  return parts.map((part) => [part, isModelImage(part) ? { imageIndex: images++ } : {}]);
}

function isModelImage(part: MessagePart): boolean {
  const isImage =
    part.type === 'data-image' ||
    (part.type === 'data-annotation-resource' && part.data?.type === 'image');
  return isImage && part.data?.mediaType !== 'image/svg+xml';
}

/** Returns whether the attachment has a path, URL or data that can be opened. */
export function hasCarrier(media: Media): boolean {
  return Boolean(media.filePath ?? media.base64Data ?? media.url);
}
