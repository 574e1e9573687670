import { UserMessageAnnotationError } from './annotations/error.ts';
import { type FilePart, type ImagePart, type Media, mediaSchema } from './media-parts.ts';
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

export type ClientAttachment = Media & { type: 'image' | 'file'; clientAttachmentId: string };

/** Summarises a message's attachments for display. Unlike `mediaParts`, it drops what it cannot use. */
export function indexClientAttachments(
  parts: readonly MessagePart[],
): Map<string, ClientAttachment> {
  const attachments = new Map<string, ClientAttachment>();
  const seen = new Set<string>();
  for (const part of parts) {
    if (part.type !== 'data-image' && part.type !== 'data-file') continue;
    const clientAttachmentId = part.data?.clientAttachmentId;
    if (!isAttachmentId(clientAttachmentId)) continue;
    const media = readUsableFields(part.data);
    if (seen.has(clientAttachmentId)) attachments.delete(clientAttachmentId);
    else if (hasCarrier(media)) {
      const type = part.type === 'data-image' ? 'image' : 'file';
      attachments.set(clientAttachmentId, { ...media, type, clientAttachmentId });
    }
    seen.add(clientAttachmentId);
  }
  return attachments;
}

/** Stored history may predate the current rules, so each field is validated on its own. */
function readUsableFields(data: Media): Media {
  const fields = Object.entries(mediaSchema.shape).flatMap(([name, schema]) => {
    const value = schema.safeParse(data[name as keyof Media]).data;
    return value === undefined ? [] : [[name, value]];
  });
  const { source, ...media } = Object.fromEntries(fields) as Media;
  return source && source.path === media.filePath ? { ...media, source } : media;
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
