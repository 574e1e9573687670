import { readFile } from 'node:fs/promises';
import { imageSize } from 'image-size';
import type { ModelImage } from '#platform/reader-process/picture-requests.ts';
import { commonImageTypes, readImageFormat } from '#shared/files/image-type.ts';
import type { ImageBlock } from '#shared/model-api/messages.ts';

/** The Messages API accepts no larger side once a request holds more than 20 images. */
const maxSide = 2000;
/** Every request repeats the images of the conversation, and a request may have 32 MB. */
const targetBytes = 750 * 1024;
const jpegQualities = [85, 60, 40];

/**
 * Returns the image in a form that servers accept: upright, scaled down and compressed as needed. Returns null
 * for a damaged or unsupported image, which would make every later request of the conversation fail. The type is
 * read from the bytes, because senders often state a wrong one.
 */
export async function toModelImage(source: string | Buffer): Promise<ModelImage | null> {
  const bytes = typeof source === 'string' ? await readFile(source) : source;
  const mediaType = commonImageTypes[readImageFormat(bytes)?.extension ?? ''];
  // Measuring other formats may never end.
  if (!mediaType) return null;
  const { width = 0, height = 0, orientation = 1 } = measure(bytes) ?? {};
  const fits = Math.max(width, height) <= maxSide && bytes.length <= targetBytes;
  if (fits && orientation <= 1) return { block: toBlock(bytes, mediaType), width, height };
  return convert(bytes);
}

async function convert(bytes: Buffer): Promise<ModelImage | null> {
  const { default: sharp } = await import('sharp');
  try {
    const source = sharp(bytes, { failOn: 'error' });
    const { width, height } = (await source.metadata()).autoOrient;
    const image = source
      .autoOrient()
      .resize(maxSide, maxSide, { fit: 'inside', withoutEnlargement: true })
      .flatten({ background: 'white' });
    for (const quality of jpegQualities) {
      const { data, info } = await image.jpeg({ quality }).toBuffer({ resolveWithObject: true });
      if (data.length > targetBytes && quality !== jpegQualities.at(-1)) continue;
      const isScaled = info.width !== width || info.height !== height;
      const scaled = isScaled ? { width: info.width, height: info.height } : undefined;
      return { block: toBlock(data, 'image/jpeg'), width, height, scaled };
    }
  } catch {
    // The image is damaged or has too many pixels. Callers tell the model that it cannot be shown.
  }
  return null;
}

function toBlock(bytes: Buffer, mediaType: string): ImageBlock {
  const data = bytes.toString('base64');
  return { type: 'image', source: { type: 'base64', media_type: mediaType, data } };
}

function measure(bytes: Buffer): ReturnType<typeof imageSize> | undefined {
  try {
    return imageSize(bytes);
  } catch {
    // The bytes are not an image, or a damaged one.
    return undefined;
  }
}
