import { readLocalImageAttachmentTags } from '#shared/messages/image-mentions.ts';
import type { ImagePart } from '#shared/messages/media-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';

/** An image as the model got it. */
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
 * Gives images their files back, which the text of their message names. When it is not certain which file is which
 * image, everything stays as it is. Without a known number of images, those of the text are all there are.
 */
export function restoreLocalImageSources(
  parts: readonly MessagePart[],
  expectedImageCount: number,
): readonly MessagePart[] {
  const text = parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
  const tags = readLocalImageAttachmentTags(text);
  if (!tags?.length) return parts;
  const sourceOf = (path: string) => ({
    filePath: path,
    source: { kind: 'local-path' as const, path },
  });
  if (expectedImageCount <= 0) {
    const images = tags
      .toSorted((a, b) => a.ordinal - b.ordinal)
      .map(({ path }): ImagePart => ({ type: 'data-image', data: sourceOf(path) }));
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
    const path = tags.find((tag) => tag.ordinal === ordinal)?.path;
    return path === undefined ? part : { ...part, data: { ...part.data, ...sourceOf(path) } };
  });
}
