import { type FileSource, getReaderPool } from '#platform/reader-process/reader-pool.ts';
import { hasErrorCode } from '#shared/errors.ts';

/** A decoded picture takes four bytes for each pixel. */
const maxPixels = 120_000_000;
/** Pages decode the frames of an animation again and again. */
const maxAnimatedPixels = 25_000_000;
const timeoutMs = 5000;
const rasterPictures = /\.(?:apng|avif|bmp|gif|jfif|jpe?g|png|webp)$/i;

/** Returns whether a page that shows the picture would run out of memory. */
export async function isOversizedPicture(source: FileSource): Promise<boolean> {
  if (typeof source === 'string' && !rasterPictures.test(source)) return false;
  try {
    const size = await getReaderPool().read('pictureSize', source, {}, { timeoutMs });
    return size.width * size.height > (size.type === 'gif' ? maxAnimatedPixels : maxPixels);
  } catch (error) {
    // What ends our reader is not given to a page either. The browser reports a damaged picture itself.
    return hasErrorCode(error, 'FILE_NOT_READABLE');
  }
}
