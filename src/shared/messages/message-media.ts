import type { AnnotationResource } from './annotations/records.ts';
import type { FilePart, ImagePart, Media } from './media-parts.ts';
import type { MessagePart } from './parts.ts';

/** Which of the images that the model sees it is, counted from 0; files and drawings are none of them. */
interface Numbered {
  imageIndex?: number;
}

/** Everything in a message that something else in it may point to. */
export interface MessageMedia {
  /** By the id that the composer gave them. */
  attachments: Map<string, (ImagePart | FilePart) & Numbered>;
  /** By the id that annotations use. */
  resources: Map<string, AnnotationResource & Numbered>;
}

export function indexMessageMedia(parts: readonly MessagePart[]): MessageMedia {
  const attachments: [string, (ImagePart | FilePart) & Numbered][] = [];
  const resources: [string, AnnotationResource & Numbered][] = [];
  let images = 0;
  const number = (isImage: boolean, { mediaType }: { mediaType?: string }): Numbered =>
    isImage && mediaType !== 'image/svg+xml' ? { imageIndex: images++ } : {};

  for (const part of parts) {
    if (part.type === 'data-image' || part.type === 'data-file') {
      const entry = { ...part, ...number(part.type === 'data-image', part.data) };
      const id = part.data.clientAttachmentId;
      if (id !== undefined) attachments.push([id, entry]);
    }
    if (part.type === 'data-annotation-resource') {
      const entry = { ...part.data, ...number(part.data.type === 'image', part.data) };
      resources.push([part.data.id, entry]);
    }
  }
  return { attachments: byUniqueId(attachments), resources: byUniqueId(resources) };
}

/** Whether there is anything behind the attachment that could be opened. */
export function hasCarrier(media: Media): boolean {
  return Boolean(media.filePath ?? media.base64Data ?? media.url);
}

/** Nobody can tell which of two equal ids is meant, so neither counts. */
function byUniqueId<Entry>(entries: readonly [string, Entry][]): Map<string, Entry> {
  const ids = entries.map(([id]) => id);
  const repeated = new Set(ids.filter((id, index) => ids.indexOf(id) < index));
  return new Map(entries.filter(([id]) => !repeated.has(id)));
}
