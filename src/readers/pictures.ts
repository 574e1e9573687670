import { readFile } from 'node:fs/promises';
import sharp, { type Sharp } from 'sharp';
import type { DrawnPicture, PictureShape } from '#platform/reader-process/picture-requests.ts';

/** A decoded picture takes four bytes for each pixel. */
const limitInputPixels = 120_000_000;
/** An answer holds 8 MB of text. */
const maxBytes = 5 * 1024 * 1024;
/** An SVG file is drawn at twice its size, for sharp screens. Icons are often shown larger than they say. */
const vectorSide = { min: 512, max: 2048 };

export async function drawPicture(file: string, shape: PictureShape): Promise<DrawnPicture> {
  const { maxPixels = limitInputPixels } = shape;
  // From the file itself, an SVG could load the pictures beside it.
  const source = sharp(await readFile(file), { limitInputPixels: maxPixels }).autoOrient();
  const smaller = [4096, 2048].map((side): PictureShape => ({
    format: 'jpeg',
    width: side,
    height: side,
  }));
  for (const { format, width, height, fit = 'inside', quality } of [shape, ...smaller]) {
    const isInside = fit === 'inside';
    const resized = source
      .clone()
      .resize({ width, height, fit, withoutEnlargement: isInside, background: 'transparent' });
    const bytes = await encode(resized, format, quality).toBuffer();
    if (bytes.length <= maxBytes) return toDrawn(bytes, format);
  }
  throw new Error('The picture is too large');
}

function encode(image: Sharp, format: PictureShape['format'], quality?: number): Sharp {
  if (format === 'pixels') return image.toColourspace('srgb').ensureAlpha().raw();
  // JPEG files know no transparency.
  return format === 'jpeg'
    ? image.flatten({ background: 'white' }).jpeg({ quality })
    : image.toFormat(format, { quality });
}

/**
 * The result has the size of the original, whatever that of the bitmap, so a page lays it out alike. It can load nothing.
 */
export async function drawVector(file: string): Promise<string> {
  const bytes = await readFile(file);
  const { format, width, height } = await sharp(bytes, { limitInputPixels: false }).metadata();
  if (format !== 'svg') throw new Error('This is no SVG file');
  const side = Math.max(width, height);
  const drawnSide = Math.min(Math.max(2 * side, vectorSide.min), vectorSide.max);
  const density = Math.max(1, (72 * drawnSide) / side);
  const png = await sharp(bytes, { density, limitInputPixels })
    .png({ compressionLevel: 2 })
    .toBuffer();
  const size = `width="${width}" height="${height}"`;
  const bitmap = `<image ${size} href="data:image/png;base64,${png.toString('base64')}"/>`;
  return `<svg xmlns="http://www.w3.org/2000/svg" ${size} viewBox="0 0 ${width} ${height}">${bitmap}</svg>`;
}

/** Decodes every frame. */
export async function checkPicture(
  file: string,
  { maxPixels = limitInputPixels }: { maxPixels?: number },
): Promise<true> {
  const bytes = await readFile(file);
  // The budget holds for one frame. The library would apply it to all of them together.
  await sharp(bytes, { limitInputPixels: maxPixels }).metadata();
  // Scaling reads every pixel, but keeps only one frame in memory.
  await sharp(bytes, { limitInputPixels: false, animated: true })
    .resize({ width: 16 })
    .raw()
    .toBuffer();
  return true;
}

export async function watermarkPicture(
  file: string,
  { watermark, xmp }: { watermark: string; xmp: string },
): Promise<DrawnPicture> {
  const { data, info } = await sharp(await readFile(file), { limitInputPixels })
    .rotate()
    .composite([{ input: Buffer.from(watermark), limitInputPixels }])
    .withIccProfile('srgb')
    .withXmp(xmp)
    .toBuffer({ resolveWithObject: true });
  return toDrawn(data, info.format);
}

export function toDrawn(bytes: Buffer, format: string): DrawnPicture {
  return { data: bytes.toString('base64'), mediaType: `image/${format}` };
}
