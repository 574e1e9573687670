import { writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { servePagePicture } from '#main/lib/artifact-space/links/page-pictures.ts';
import { prepareEngineModeTurnInput } from '#main/lib/chat-sessions/engine-turns/turn-input.ts';
import { readAttachedImages } from '#main/lib/chat-sessions/prompt/attached-images.ts';
import { inspectCloudAnnotationImage } from '#main/lib/cloud-tasks/files/annotation-images.ts';
import { createCoverThumbnails } from '#main/lib/reference-kits/editing/cover-thumbnails.ts';
import { EvidenceCache } from '#main/lib/shops/evidence.ts';
import { Lease } from '#main/lib/system/lease.ts';
import { inlineReferences } from '#main/lib/media/router/references.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createHostilePictures } from '#test/hostile-pictures.ts';
import { FileSaver } from '../saving/file-saver.ts';

const allow = (): void => {};

/** Every way in which a picture from outside reaches the main process. Each says whether the picture was accepted. */
const ways: Record<string, (picture: Buffer) => Promise<boolean>> = {
  async attachment(picture) {
    const data = { base64Data: picture.toString('base64'), mediaType: 'image/png' };
    const part = { type: 'data-image', data } as never;
    const [block] = await readAttachedImages([part], {} as never);
    return block?.type === 'image';
  },
  async 'picture for another engine'(picture) {
    const images = [{ data: picture.toString('base64'), mimeType: 'image/png' }];
    const options = { supportsImages: true, storeImage: async () => '/uploads/a.png' };
    return (await prepareEngineModeTurnInput('', images, options)).images.length === 1;
  },
  'annotation of a background task': (picture) =>
    inspectCloudAnnotationImage(picture).then(
      () => true,
      () => false,
    ),
  'reference for a new picture': (picture) =>
    inlineReferences(
      { image: `data:image/png;base64,${picture.toString('base64')}` },
      {
        cwd: '/',
        assertActive: allow,
        authorize: async (file) => file,
        admitAddress: async () => {},
      },
    ).then(
      () => true,
      () => false,
    ),
  'evidence for a shop': async (picture) =>
    (await new EvidenceCache(temporaryDirectory(), 'ann').add('shop', picture, new Lease())) !==
    null,
  async 'cover of a reference kit'(picture) {
    const kit = temporaryDirectory();
    writeFileSync(path.join(kit, 'cover.png'), picture);
    return (await createCoverThumbnails(['cover.png'], kit, {}, allow)).size === 1;
  },
  async 'picture to save'(picture) {
    const folder = temporaryDirectory();
    const dialogs = { save: async () => path.join(folder, 'saved.png') };
    const saver = new FileSaver({ dialogs, usualFolder: folder });
    const source = `data:image/png;base64,${picture.toString('base64')}`;
    return (await saver.saveImageAs({ source, fileName: 'a.png' }, null)).state === 'saved';
  },
  async 'drawing in a market'(picture) {
    const body = `data:image/svg+xml;base64,${picture.toString('base64')}`;
    return (await servePagePicture(new Request('picture://web/', { method: 'POST', body }))).ok;
  },
};

async function findAccepting(picture: Buffer): Promise<string[]> {
  const answers = Object.entries(ways).map(async ([way, accepts]) =>
    (await accepts(picture)) ? way : [],
  );
  return (await Promise.all(answers)).flat();
}

test('a crafted picture is refused on every way, and the next one is accepted', async () => {
  for (const [name, picture] of Object.entries(createHostilePictures())) {
    expect([name, await findAccepting(picture)]).toEqual([name, []]);
  }
  const create = { width: 64, height: 64, channels: 3, background: 'red' } as const;
  const { 'drawing in a market': _, ...others } = ways;
  expect(await findAccepting(await sharp({ create }).png().toBuffer())).toEqual(
    Object.keys(others),
  );
});

test('a page gets pictures of the web, but no other files and none that would fill its memory', async () => {
  const create = { width: 64, height: 64, channels: 3, background: 'red' } as const;
  const png = await sharp({ create }).png().toBuffer();
  const { 'a PNG file of 900 million pixels': huge } = createHostilePictures();
  const cases: [Buffer, string, number, string | null][] = [
    [png, 'application/octet-stream', 200, 'image/png'],
    // The shell turns it into a bitmap, as it does with those of all other sites.
    [Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>'), 'text/plain', 200, 'image/svg+xml'],
    [huge!, 'image/png', 413, null],
    [Buffer.from('<html></html>'), 'text/html', 415, null],
  ];
  for (const [content, declared, status, type] of cases) {
    const fetch = async () =>
      new Response(new Uint8Array(content), { headers: { 'content-type': declared } });
    const address = `picture://web/?url=${encodeURIComponent('https://pictures.example/a')}`;
    const response = await servePagePicture(new Request(address), fetch);
    expect([response.status, response.headers.get('content-type')]).toEqual([status, type]);
  }
  const inside = `picture://web/?url=${encodeURIComponent('http://127.0.0.1:80/a.png')}`;
  expect((await servePagePicture(new Request(inside))).ok).toBe(false);
});
