import { randomBytes } from 'node:crypto';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { toModelImage } from './model-image.ts';

const blank = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'white' } });
const noise = (side: number) =>
  sharp(randomBytes(side * side * 3), { raw: { width: side, height: side, channels: 3 } });

test.for([
  { name: 'a scan', source: () => blank(2480, 3508).png(), width: 1414, height: 2000 },
  { name: 'a photo of 5 MB', source: () => noise(1300).png(), width: 1300, height: 1300 },
  {
    name: 'a photo taken sideways',
    source: () => blank(400, 300).withMetadata({ orientation: 6 }).jpeg(),
    width: 300,
    height: 400,
  },
])('$name reaches the model upright and within its limits', async ({ source, width, height }) => {
  const image = await toModelImage(await source().toBuffer());
  const bytes = Buffer.from(String(image?.block.source.data), 'base64');
  expect(await sharp(bytes).metadata()).toMatchObject({ width, height, format: 'jpeg' });
  expect(image?.block.source.media_type).toBe('image/jpeg');
  expect(bytes.length).toBeLessThan(1024 * 1024);
});
