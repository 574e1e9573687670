import { getReaderPool } from '#platform/reader-process/reader-pool.ts';

/** A decoded picture takes four bytes for each pixel. */
const maxPixels = 120_000_000;
const timeoutMs = 5000;
const rasterPictures = /\.(?:apng|avif|bmp|gif|jfif|jpe?g|png|webp)$/i;

/** Returns whether a page that shows the file would run out of memory. */
export async function isOversizedPicture(file: string): Promise<boolean> {
  if (!rasterPictures.test(file)) return false;
  try {
    const size = await getReaderPool().read('pictureSize', file, {}, { timeoutMs });
    // The browser reports a damaged picture itself.
    return size !== null && size.width * size.height > maxPixels;
  } catch {
    // What ends our reader is not given to a page either.
    return true;
  }
}
