import {
  type LocalImageTag,
  readLocalImageAttachmentTags,
} from '#shared/messages/image-mentions.ts';
import type { ImagePart } from '#shared/messages/media-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';

/** Converts an image block to a message part. Returns null for other blocks and for an empty source. */
export function normalizeTranscriptImagePart(block: ContentBlock): ImagePart | null {
  if (block.type !== 'image') return null;
  const { source } = block;
  const mediaType = typeof source.media_type === 'string' ? source.media_type : 'image/png';
  if (source.type === 'url') {
    return source.url ? { type: 'data-image', data: { url: source.url, mediaType } } : null;
  }
  return source.data ? { type: 'data-image', data: { base64Data: source.data, mediaType } } : null;
}

/**
 * Adds to image parts the local paths that the message's text names. Returns the parts unchanged if images and
 * paths cannot be matched up. If `expectedImageCount` is not positive, an image part is prepended for each path.
 */
export function restoreLocalImageSources(
  parts: readonly MessagePart[],
  expectedImageCount: number,
): readonly MessagePart[] {
  const text = parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
  const tags = readLocalImageAttachmentTags(text);
  if (!tags?.length) return parts;
  const sourceOf = ({ source }: LocalImageTag) => ({ filePath: source.path, source });
  if (expectedImageCount <= 0) {
    const images = tags
      .toSorted((a, b) => a.ordinal - b.ordinal)
      .map((tag): ImagePart => ({ type: 'data-image', data: sourceOf(tag) }));
    return [...images, ...parts];
  }
  const imageCount = parts.filter(({ type }) => type === 'data-image').length;
  const isCertain =
    imageCount === expectedImageCount && tags.every(({ ordinal }) => ordinal < imageCount);
  if (!isCertain) return parts;
  let ordinal = -1;
  return parts.map((part) => {
    if (part.type !== 'data-image') return part;
    ordinal += 1;
    const tag = tags.find((candidate) => candidate.ordinal === ordinal);
    return tag ? { ...part, data: { ...part.data, ...sourceOf(tag) } } : part;
  });
}
