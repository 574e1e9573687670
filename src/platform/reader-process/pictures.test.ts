import sharp, { type Metadata } from 'sharp';
import { expect, test } from 'vitest';
import {
  createBrokenPictures,
  createHostilePictures,
  heavyDrawings,
} from '#test/hostile-pictures.ts';
import type { PictureRequests } from './picture-requests.ts';
import { readPicture } from './read-picture.ts';
import { toHarmlessAddress, withHarmlessVector } from './shown-pictures.ts';

const toAddress = (svg: string): string => `data:image/svg+xml,${encodeURIComponent(svg)}`;

async function readBitmap(address: string): Promise<Metadata> {
  const [, bitmap = ''] =
    /href="data:image\/png;base64,([^"]+)"/.exec(decodeURIComponent(address)) ?? [];
  return sharp(Buffer.from(bitmap, 'base64')).metadata();
}

const requests: { [Name in keyof PictureRequests]: PictureRequests[Name]['input'] } = {
  modelImage: {},
  pictureSize: {},
  drawPicture: { format: 'jpeg', width: 640 },
  drawVector: {},
  checkPicture: {},
  watermarkPicture: { watermark: '<svg xmlns="http://www.w3.org/2000/svg"/>', xmp: '' },
  firstPage: { extension: '.pdf' },
  mediaType: {},
};
const names = Object.keys(requests) as (keyof PictureRequests)[];

test(
  'each request about a crafted picture ends, and no such picture is drawn',
  { timeout: 120_000 },
  async () => {
    const pictures = { ...createHostilePictures(), ...(await createBrokenPictures()) };
    const drawn: string[] = [];
    for (const [picture, bytes] of Object.entries(pictures)) {
      const answers = names.map((name) => readPicture(name, bytes, requests[name] as never));
      const [model, , , vector] = await Promise.all(answers);
      if (vector || (model && !picture.startsWith('half'))) drawn.push(picture);
    }
    expect(drawn).toEqual([]);
  },
);

test('a page gets a drawing as a bitmap of the same size, which loads nothing', async () => {
  const drawing =
    '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="200"><rect width="9" height="9"/></svg>';
  const address = (await toHarmlessAddress(toAddress(drawing)))!;
  expect(decodeURIComponent(address)).toMatch(
    /^data:image\/svg\+xml,<svg [^>]*width="300" height="200"/,
  );
  expect(await readBitmap(address)).toMatchObject({ format: 'png', width: 600, height: 400 });
  for (const [name, svg] of Object.entries(heavyDrawings)) {
    const shown = await toHarmlessAddress(toAddress(svg));
    expect([name, shown?.match(/%3Cimage%20|script|file%3A|files.example/g)]).toEqual([
      name,
      ['%3Cimage%20'],
    ]);
  }
  const png = 'data:image/png;base64,iVBO';
  expect(await toHarmlessAddress(png)).toBe(png);
});

test('a drawing that would fill the memory is not read', async () => {
  let isRead = false;
  const read = (): void => void (isRead = true);
  const body = new ReadableStream(
    { pull: (controller) => (read(), controller.close()) },
    { highWaterMark: 0 },
  );
  const headers = { 'content-type': 'image/svg+xml', 'content-length': '20000000000' };
  const answer = await withHarmlessVector(new Response(body, { headers }));
  expect([answer.status, isRead]).toEqual([413, false]);
});
