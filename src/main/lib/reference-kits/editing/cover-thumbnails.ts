import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { personalThumbnailPath } from '../asset-paths.ts';
import { log } from '../errors.ts';
import { personalKind } from '../local-files.ts';

const PERSONAL_COVER_THUMBNAIL_WIDTH = 640;
const REFERENCE_KIT_THUMBNAIL_QUALITY = 82;

interface Options {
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
  const { thumbnailPath = personalThumbnailPath } = options;
  const thumbnails = new Map<string, string>();
  for (const [position, cover] of coverPaths.entries()) {
    check();
    if (personalKind(cover) !== 'image') continue;
    const content = await readPicture('drawPicture', path.join(kitDirectory, cover), {
      format: 'jpeg',
      width: PERSONAL_COVER_THUMBNAIL_WIDTH,
      quality: REFERENCE_KIT_THUMBNAIL_QUALITY,
    });
    check();
    if (!content) {
      const details = { position: position + 1 };
      log.warn('Personal reference kit cover thumbnail unavailable', details);
      continue;
    }
    const thumbnail = thumbnailPath(position);
    const file = path.join(kitDirectory, thumbnail);
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, content.data, { encoding: 'base64', flag: 'wx', mode: 0o600 });
    thumbnails.set(cover, thumbnail);
  }
  return thumbnails;
}
