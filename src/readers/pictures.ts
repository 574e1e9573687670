import { readFile } from 'node:fs/promises';
import sharp, { type Sharp } from 'sharp';
import type { DrawnPicture, PictureShape } from '#platform/reader-process/picture-requests.ts';

/** A decoded picture takes four bytes for each pixel. */
const limitInputPixels = 120_000_000;
/** An answer holds 8 MB of text. */
const maxBytes = 5 * 1024 * 1024;
/** An SVG file is drawn at twice its size, for sharp screens. Icons are often shown larger than they say. */
const vectorSide = { min: 512, max: 2048 };

export async function drawPicture(file: string, shape: PictureShape): Promise<DrawnPicture | null> {
  const { maxPixels = limitInputPixels } = shape;
  // From the file itself, an SVG could load the pictures beside it.
  const source = sharp(await readFile(file), { limitInputPixels: maxPixels }).autoOrient();
  const smaller = [4096, 2048].map((side): PictureShape => ({
    format: 'jpeg',
    width: side,
    height: side,
  }));
  try {
    for (const { format, width, height, fit = 'inside', quality } of [shape, ...smaller]) {
      const isInside = fit === 'inside';
      const resized = source
        .clone()
        .resize({ width, height, fit, withoutEnlargement: isInside, background: 'transparent' });
      const bytes = await encode(resized, format, quality).toBuffer();
      if (bytes.length <= maxBytes) return toDrawn(bytes, format);
    }
  } catch {
    // The picture is damaged or has too many pixels.
  }
  return null;
}

function encode(image: Sharp, format: PictureShape['format'], quality?: number): Sharp {
  if (format === 'pixels') return image.toColourspace('srgb').ensureAlpha().raw();
  // JPEG files know no transparency.
  return format === 'jpeg'
    ? image.flatten({ background: 'white' }).jpeg({ quality })
    : image.toFormat(format, { quality });
}

/**
 * The picture keeps its size for the page's layout, whatever the size of the bitmap. Text in it becomes part of the
 * bitmap too, and it can load nothing.
 */
export async function drawVector(file: string): Promise<string | null> {
  try {
    const bytes = await readFile(file);
    const { format, width, height } = await sharp(bytes, { limitInputPixels: false }).metadata();
    if (format !== 'svg') return null;
    const side = Math.max(width, height);
    const drawnSide = Math.min(Math.max(2 * side, vectorSide.min), vectorSide.max);
    const density = Math.max(1, (72 * drawnSide) / side);
    const png = await sharp(bytes, { density, limitInputPixels })
      .png({ compressionLevel: 2 })
      .toBuffer();
    const data = png.toString('base64');
    return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}"><image width="${width}" height="${height}" href="data:image/png;base64,${data}"/></svg>`;
  } catch {
    return null;
  }
}

export async function checkPicture(
  file: string,
  { maxPixels = limitInputPixels }: { maxPixels?: number },
): Promise<true | null> {
  try {
    const bytes = await readFile(file);
    // The budget holds for one frame. The library would apply it to all of them together.
    await sharp(bytes, { limitInputPixels: maxPixels }).metadata();
    // Scaling reads every pixel, but keeps only one frame in memory.
    await sharp(bytes, { limitInputPixels: false, animated: true })
      .resize({ width: 16 })
      .raw()
      .toBuffer();
    return true;
  } catch {
    return null;
  }
}

export async function watermarkPicture(
  file: string,
  { watermark, xmp }: { watermark: string; xmp: string },
): Promise<DrawnPicture | null> {
  try {
    const { data, info } = await sharp(await readFile(file), { limitInputPixels })
      .rotate()
      .composite([{ input: Buffer.from(watermark), limitInputPixels }])
      .withIccProfile('srgb')
      .withXmp(xmp)
      .toBuffer({ resolveWithObject: true });
    return toDrawn(data, info.format);
  } catch {
    return null;
  }
}

export function toDrawn(bytes: Buffer, format: string): DrawnPicture {
  return { data: bytes.toString('base64'), mediaType: `image/${format}` };
}
