import { readFile, writeFile } from 'node:fs/promises';
import { createRequire as createResolver } from 'node:module';
import type { PDFPageProxy } from 'pdfjs-dist';
import sharp from 'sharp';

// Runs one operation and exits: `<operation> <input> [<output>]`. Other files are in the working directory.

const limits = { limitInputPixels: 120_000_000 };
const thumbnailWidth = 640;

const operations: Record<string, (input: string, output: string) => Promise<unknown>> = {
  'validate-image': (input) => sharp(input, limits).metadata(),

  async 'validate-gif'(input) {
    // The budget holds for one frame. The library would apply it to all of them together.
    await sharp(input, limits).metadata();
    // Scaling reads every pixel, but keeps only one frame in memory.
    await sharp(input, { limitInputPixels: false, animated: true })
      .resize({ width: 16 })
      .raw()
      .toBuffer();
  },
  'convert-tiff': (input, output) =>
    sharp(input, { ...limits, page: 0 })
      .png()
      .toFile(output),

  async 'watermark-inspect'(input, output) {
    const { format, width, height, orientation, pages, xmp } = await sharp(
      input,
      limits,
    ).metadata();
    const metadata = { format, width, height, orientation, pages, xmp: xmp?.toString('base64') };
    await writeFile(output, JSON.stringify(metadata));
  },

  async 'watermark-composite'(input, output) {
    const image = sharp(input, limits)
      .rotate()
      .composite([{ input: 'watermark.svg', ...limits }])
      .withIccProfile('srgb')
      .withXmp(await readFile('source.xmp', 'utf8'));
    await writeFile(output, await image.toBuffer());
  },

  async bitmap(input, output) {
    const image = sharp(input, limits).resize(1024, 1024, {
      fit: 'inside',
      withoutEnlargement: true,
    });
    await writeFile(output, await image.toColourspace('srgb').ensureAlpha().raw().toBuffer());
  },

  async 'pdf-thumbnail'(input, output) {
    const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs');
    const root = createResolver(import.meta.url)
      .resolve('pdfjs-dist/package.json')
      .replace(/package\.json$/, '');
    const document = await getDocument({
      data: new Uint8Array(await readFile(input)),
      isEvalSupported: false,
      maxImageSize: limits.limitInputPixels,
      cMapUrl: `${root}cmaps/`,
      standardFontDataUrl: `${root}standard_fonts/`,
    }).promise;
    const page = await document.getPage(1);
    const { width, height } = page.getViewport({ scale: 1 });
    const viewport = page.getViewport({ scale: thumbnailWidth / Math.max(width, height / 2) });
    const { canvas } = (document.canvasFactory as CanvasFactory).create(
      viewport.width,
      viewport.height,
    );
    await page.render({ canvas, viewport }).promise;
    await writeFile(output, canvas.toBuffer('image/png'));
    await document.destroy();
  },

  async 'office-thumbnail'(input, output) {
    const { drawOfficeFile } = await import('./office-pictures.ts');
    // Pages are transparent where the document draws nothing.
    await sharp(await drawOfficeFile(input))
      .flatten({ background: '#ffffff' })
      .toFile(output);
  },
};

type Canvas = Parameters<PDFPageProxy['render']>[0]['canvas'];

interface CanvasFactory {
  create(width: number, height: number): { canvas: Canvas & { toBuffer(type: string): Buffer } };
}

const [name = '', input = '', output = ''] = process.argv.slice(2);
const operation = operations[name];
if (!operation) throw new Error(`Unknown image operation: ${name}`);
await operation(input, output);
