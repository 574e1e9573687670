import { DOMParser } from '@xmldom/xmldom';
import sharp from 'sharp';
import { expect, onTestFinished, test, vi } from 'vitest';
import { provenance } from '#shared/files/image-provenance.ts';
import { fetchWithSizeCap, sniffImageType } from './image-bytes.ts';
import { checkImageProvenance } from './image-provenance.ts';
import { reencodeImage } from './reencode-image.ts';

const bytesOf = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));
const { signal } = new AbortController();

test('accepts still images only', () => {
  const png = (chunk: string) => `\x89PNG\r\n\x1A\n\0\0\0\x01IHDR.crc.\0\0\0\0${chunk}crc.`;
  const webp = (flags: string) => `RIFF....WEBPodd \x01\0\0\0.\0VP8X\x01\0\0\0${flags}`;
  expect([png('IDAT'), webp('\x10')].map((text) => sniffImageType(bytesOf(text)))).toEqual([
    'image/png',
    'image/webp',
  ]);
  for (const text of [png('acTL'), webp('\x02'), 'GIF89a'])
    expect(() => sniffImageType(bytesOf(text))).toThrow('unsupported');
});

test('only an image that is made by AI and unmarked in every packet passes', async () => {
  vi.stubGlobal('DOMParser', DOMParser);
  onTestFinished(() => void vi.unstubAllGlobals());
  const packet = (mark: string) =>
    `\xFF\0<x:xmpmeta xmlns:x="x" xmlns:i="${provenance.iptcNamespace}" xmlns:w="${provenance.watermarkNamespace}" i:DigitalSourceType="${provenance.aiSourceType}"><w:HasVisibleWatermark> ${mark} </w:HasVisibleWatermark></x:xmpmeta>`;
  const images = [
    packet('FALSE'),
    packet('false') + packet('True'),
    `<!entity a>${packet('false')}`,
    'none',
  ];
  expect(images.map((text) => checkImageProvenance(bytesOf(text)))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  // The library with which the main process writes images compresses the metadata of PNG files.
  const png = async (mark: string) =>
    sharp({ create: { width: 1, height: 1, channels: 3, background: 'red' } })
      .png()
      .withXmp(packet(mark).slice(2))
      .toBuffer();
  expect([await png('False'), await png('True')].map(checkImageProvenance)).toEqual([true, false]);
  await expect(reencodeImage(bytesOf(packet('True')), signal)).rejects.toThrow('metadata-mismatch');
});

test('a download stops at the cap and cancels its stream', async () => {
  const cancel = vi.fn<() => void>();
  const endless = new ReadableStream({
    pull: (stream) => stream.enqueue(new Uint8Array(4)),
    cancel,
  });
  const download = (response: Response) =>
    fetchWithSizeCap('http://a', signal, { fetch: async () => response, maxBytes: 10 });
  await expect(download(new Response(endless))).rejects.toThrow('too-large');
  expect(cancel).toHaveBeenCalledOnce();
  await expect(download(new Response('', { status: 404 }))).rejects.toThrow('fetch');
  expect(await download(new Response('abc'))).toEqual(bytesOf('abc'));
});
