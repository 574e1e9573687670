import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import path from 'node:path';
import type { PDFPageProxy } from 'pdfjs-dist';
import sharp from 'sharp';
import type { DrawnPicture } from '#platform/reader-process/picture-requests.ts';
import { importPdfReader } from '#shared/import-pdf-reader.ts';
import { drawOfficeFile } from './office-pictures.ts';
import { toDrawn } from './pictures.ts';

const width = 640;

export async function drawFirstPage(file: string, extension: string): Promise<DrawnPicture> {
  if (extension === '.pdf') return toDrawn(await drawPdf(file), 'png');
  // Pages are transparent where the document draws nothing.
  const page = sharp(await drawOfficeFile(file, extension)).flatten({ background: 'white' });
  return toDrawn(await page.png().toBuffer(), 'png');
}

type Canvas = Parameters<PDFPageProxy['render']>[0]['canvas'];

interface CanvasFactory {
  create(width: number, height: number): { canvas: Canvas & { toBuffer(type: string): Buffer } };
}

async function drawPdf(file: string): Promise<Buffer> {
  const { getDocument } = await importPdfReader();
  const library = path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
  const loading = getDocument({
    data: new Uint8Array(await readFile(file)),
    isEvalSupported: false,
    verbosity: 0,
    cMapUrl: `${library}/cmaps/`,
    standardFontDataUrl: `${library}/standard_fonts/`,
    wasmUrl: `${library}/wasm/`,
  });
  try {
    const document = await loading.promise;
    const page = await document.getPage(1);
    const size = page.getViewport({ scale: 1 });
    // A tall page is cut by the thumbnail, so its width counts.
    const viewport = page.getViewport({ scale: width / Math.max(size.width, size.height / 2) });
    const factory = document.canvasFactory as CanvasFactory;
    const { canvas } = factory.create(viewport.width, viewport.height);
    await page.render({ canvas, viewport }).promise;
    return canvas.toBuffer('image/png');
  } finally {
    await loading.destroy();
  }
}
