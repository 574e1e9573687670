/** A decoded picture takes four bytes for each pixel. */
const maxPixels = 120_000_000;
const rasterPictures = /\.(?:apng|avif|bmp|gif|jfif|jpe?g|png|webp)$/i;

/** Returns whether decoding the file would exhaust a page's memory. Only its header is read. */
export async function isOversizedPicture(file: string): Promise<boolean> {
  if (!rasterPictures.test(file)) return false;
  const { imageSizeFromFile } = await import('image-size/fromFile');
  // The browser reports a damaged picture itself.
  const size = await imageSizeFromFile(file).catch(() => undefined);
  return size !== undefined && size.width * size.height > maxPixels;
}
