import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { Document, Packer, Paragraph, TextRun } from 'docx';
import ExcelJS from 'exceljs';
import { zipSync } from 'fflate';
import PptxGenJS from 'pptxgenjs';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { findBrowser } from '#platform/shell/browser/find.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { FileSaver } from '../saving/file-saver.ts';
import { DocumentPreviews } from '../thumbnails/document-previews.ts';
import { SystemThumbnails } from '../thumbnails/system-thumbnails.ts';
import { inspectImageAttachment } from './image-attachment.ts';
import { validatePngIntegrity } from './png-integrity.ts';
import { Slots } from '#shared/async/slots.ts';
import { createWatermarkedXmp } from './watermarked-xmp.ts';

const browser = findBrowser(process.env);
const picture = (background: string) =>
  sharp({ create: { width: 8, height: 4, channels: 3, background } });

function setUp() {
  const folder = temporaryDirectory();
  const system = new SystemThumbnails({ platform: 'linux', runProgram, browser });
  const put = (name: string, content: string | Uint8Array): string => {
    writeFileSync(path.join(folder, name), content);
    return path.join(folder, name);
  };
  return { folder, put, previews: new DocumentPreviews({ system }) };
}

test('turns a picture upright and watermarks it', async () => {
  const watermark = '<svg xmlns="http://www.w3.org/2000/svg" width="2" height="2"/>';
  const turned = await picture('red').withMetadata({ orientation: 6 }).jpeg().toBuffer();
  const xmp = createWatermarkedXmp({ aigc: '"<a>' });
  const marked = await readPicture('watermarkPicture', turned, { watermark, xmp });
  const facts = await sharp(Buffer.from(marked!.data, 'base64')).metadata();
  expect(facts).toMatchObject({ format: 'jpeg', width: 4, height: 8 });
  expect(facts.xmp?.toString()).toContain('tc260:AIGC="&quot;&lt;a&gt;"');
});

test('accepts a long screen recording, but no damaged one', async () => {
  const create = { width: 1280, height: 720, channels: 3, background: 'red' } as const;
  const still = await sharp({ create }).gif().toBuffer();
  const framesStart = 13 + 3 * 2 ** ((still[10]! & 7) + 1);
  const frames = Array<Buffer>(140).fill(still.subarray(framesStart, -1));
  const recording = Buffer.concat([still.subarray(0, framesStart), ...frames, still.subarray(-1)]);
  expect((await sharp(recording).metadata()).pages).toBe(140);
  expect((await inspectImageAttachment(recording)).mediaType).toBe('image/gif');
  const middle = recording.length / 2;
  const damaged = Buffer.from(recording).fill(255, middle, middle + still.length);
  await expect(inspectImageAttachment(damaged)).rejects.toThrow('damaged');
});

test('makes previews of PDF files and presentations', { timeout: 60_000 }, async () => {
  const { previews, put } = setUp();
  const pdf = await PDFDocument.create();
  pdf.addPage([200, 100]).drawText('Hello', { x: 10, y: 40 });
  const page = await previews.extractPdfPreview(put('a.pdf', await pdf.save()));
  const png = Buffer.from(page.type === 'thumbnail' ? page.data : '', 'base64');
  expect(await previews.isNearWhitePlaceholderThumbnail(png)).toBe(false);
  await expect(previews.extractPdfPreview(put('b.pdf', 'damaged'))).rejects.toThrow(
    'Failed to extract PDF preview: ',
  );
  await expect(previews.extractPdfPreview('/a/../b.pdf')).rejects.toThrow('path traversal');

  const deck = async (colour: string) =>
    put(
      `${colour}.pptx`,
      zipSync({
        'ppt/slides/slide1.xml': Buffer.from('<a:t> R&amp;D </a:t><a:t/><a:t>plan</a:t>'),
        'docProps/thumbnail.jpeg': await picture(colour).jpeg().toBuffer(),
      }),
    );
  expect(await previews.extractPreview(await deck('white'))).toEqual({
    type: 'title',
    title: 'R&D plan',
  });
  expect(await previews.extractPreview(await deck('blue'))).toMatchObject({
    mimeType: 'image/jpeg',
  });
});

test('makes previews of Word, Excel and PowerPoint files', { timeout: 60_000 }, async () => {
  const { previews, put } = setUp();
  const readColours = async (name: string, content: Buffer) => {
    const preview = await previews.extractPreview(put(name, content));
    const png = Buffer.from(preview.type === 'thumbnail' ? preview.data : '', 'base64');
    return (await sharp(png).stats()).channels.map(({ min }) => min);
  };
  const text = new TextRun({ text: 'Sales', size: 200, color: 'FF0000' });
  const document = new Document({
    sections: [{ children: [new Paragraph({ children: [text] })] }],
  });
  expect(await readColours('a.docx', await Packer.toBuffer(document))).toEqual([255, 0, 0]);

  const workbook = new ExcelJS.Workbook();
  const cell = workbook.addWorksheet('Budget').getCell('A1');
  cell.fill = { type: 'pattern', pattern: 'solid', fgColor: { argb: 'FF0000FF' } };
  const [red, , blue] = await readColours('a.xlsx', Buffer.from(await workbook.xlsx.writeBuffer()));
  expect([red, blue! > 200]).toEqual([0, true]);

  const deck = new PptxGenJS();
  deck.addSlide().background = { color: '00FF00' };
  const slides = (await deck.write({ outputType: 'nodebuffer' })) as Buffer;
  expect(await readColours('a.pptx', slides)).toEqual([0, 255, 0]);

  expect(await previews.extractPreview(put('b.docx', 'damaged'))).toEqual({ type: 'empty' });
});

test.skipIf(!browser)(
  'renders a web page as on a small screen, without running its script',
  { timeout: 60_000 },
  async () => {
    const { previews, put } = setUp();
    const html =
      '<style>@media (max-width: 500px) { body { background: blue } }</style>' +
      '<body><script>document.body.style.background="red"</script>';
    const page = await previews.extractHtmlPreview(put('a&b.html', html));
    const { dominant } = await sharp(
      Buffer.from(page.type === 'thumbnail' ? page.data : '', 'base64'),
    ).stats();
    expect(dominant.b).toBeGreaterThan(dominant.r + 200);
  },
);

test('saves only a sound image, and reports a failed write', { timeout: 60_000 }, async () => {
  const { folder } = setUp();
  const png = await picture('red').png().toBuffer();
  const save = (source: string, usualFolder = folder) =>
    new FileSaver({
      usualFolder,
      dialogs: { save: async (_window, { start, name }) => `${start}/${name}` },
    }).saveImageAs({ source, fileName: '../x/a.png' }, null);
  const source = `data:image/png;base64,${png.toString('base64')}`;
  for (const bad of [
    source.replace('png', 'svg+xml'),
    `${source}!`,
    'data:image/png;base64,AAAA',
  ]) {
    expect(await save(bad)).toEqual({ state: 'failed', reason: 'invalid-image' });
  }
  expect(await save(source)).toEqual({ state: 'saved', filePath: `${folder}/a.png` });
  expect(readFileSync(`${folder}/a.png`)).toEqual(png);
  expect(await save(source, `${folder}/a.png`)).toEqual({
    state: 'failed',
    reason: 'write-failed',
  });
});

test('finds each kind of damage in a PNG file', async () => {
  const png = await picture('red').png().toBuffer();
  const cases: [Buffer, string][] = [
    [Buffer.from(png).fill(9, 20, 21), 'Invalid PNG chunk CRC'],
    [Buffer.concat([png, Buffer.alloc(1)]), 'Invalid PNG end'],
    [Buffer.concat([png.subarray(0, 33), png.subarray(-12)]), 'Invalid PNG end'],
    [Buffer.concat([png.subarray(0, 8), png.subarray(33)]), 'Invalid PNG header'],
    [png.subarray(0, -14), 'Truncated PNG chunk'],
    [png.subarray(0, -2), 'Missing PNG end'],
  ];
  for (const [bytes, message] of cases) expect(() => validatePngIntegrity(bytes)).toThrow(message);
});

test('a full queue refuses, and a slot passes over a waiter that has left', async () => {
  const slots = new Slots({ concurrency: 1, maxPending: 2 });
  const leaving = new AbortController();
  await slots.acquire();
  const [left, next] = [slots.acquire(leaving.signal), slots.acquire()];
  await expect(slots.acquire()).rejects.toThrow('queue is full');
  leaving.abort(new Error('left'));
  await expect(left).rejects.toThrow('left');
  slots.release();
  await expect(next).resolves.toBeUndefined();
});
