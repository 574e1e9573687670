import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { personalThumbnailPath } from '../asset-paths.ts';
import { log } from '../errors.ts';
import { personalKind } from '../local-files.ts';

const PERSONAL_COVER_THUMBNAIL_WIDTH = 640;
const REFERENCE_KIT_THUMBNAIL_QUALITY = 82;

/** An image that was decoded, as the thumbnails need it. */
export interface LoadedImage {
  width: number;
  height: number;
  /** Returns a JPEG of the image, scaled down to the width if there is one. */
  toJpeg(options: { width?: number; quality: number }): Promise<Uint8Array>;
}

interface Options {
  loadImage?: (file: string) => Promise<LoadedImage>;
  /** Keeps the thumbnails of an edited kit apart from those that it has. */
  thumbnailPath?: (position: number) => string;
}

/**
 * Makes a small picture of each cover that is an image, and returns their paths by that of the cover. A picture that cannot
 * be made is left out. `check` throws once the kit is no longer wanted.
 */
export async function createCoverThumbnails(
  coverPaths: readonly string[],
  kitDirectory: string,
  options: Options,
  check: () => void,
): Promise<Map<string, string>> {
  const { loadImage = loadWithSharp, thumbnailPath = personalThumbnailPath } = options;
  const thumbnails = new Map<string, string>();
  for (const [position, cover] of coverPaths.entries()) {
    check();
    if (personalKind(cover) !== 'image') continue;
    const content = await createThumbnail(path.join(kitDirectory, cover), loadImage);
    check();
    if (!content) {
      const details = { position: position + 1 };
      log.warn('Personal reference kit cover thumbnail unavailable', details);
      continue;
    }
    const thumbnail = thumbnailPath(position);
    const file = path.join(kitDirectory, thumbnail);
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, content, { flag: 'wx', mode: 0o600 });
    thumbnails.set(cover, thumbnail);
  }
  return thumbnails;
}

async function createThumbnail(
  file: string,
  loadImage: (file: string) => Promise<LoadedImage>,
): Promise<Uint8Array | undefined> {
  try {
    const image = await loadImage(file);
    if (image.width === 0 || image.height === 0) return undefined;
    const isWide = image.width > PERSONAL_COVER_THUMBNAIL_WIDTH;
    const jpeg = await image.toJpeg({
      quality: REFERENCE_KIT_THUMBNAIL_QUALITY,
      ...(isWide && { width: PERSONAL_COVER_THUMBNAIL_WIDTH }),
    });
    return jpeg.length > 0 ? jpeg : undefined;
  } catch {
    return undefined;
  }
}

async function loadWithSharp(file: string): Promise<LoadedImage> {
  const { default: sharp } = await import('sharp');
  const image = sharp(file).autoOrient();
  const { width, height } = (await image.metadata()).autoOrient;
  return {
    width,
    height,
    toJpeg: ({ width: target, quality }) =>
      image.resize(target).flatten({ background: 'white' }).jpeg({ quality }).toBuffer(),
  };
}
