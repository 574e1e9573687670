import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import path from 'node:path';
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist';
import { errorName } from '#shared/errors.ts';
import { importPdfReader } from '#shared/import-pdf-reader.ts';
import type { ImageBlock } from '#shared/model-api/messages.ts';
import type { FileRequests, PageRange } from '#platform/reader-process/requests.ts';
import { toModelImage } from './model-image.ts';

const maxScannedPages = 5;
/** A page with less text, such as a scanner's stamp, is shown as a picture too. */
const minTextLength = 50;
const renderedSide = 1600;

interface CanvasFactory {
  create(width: number, height: number): { canvas: { toBuffer(type: 'image/png'): Buffer } };
}

type Pages = FileRequests['pdfPages']['output'];

/** Returns the text of a PDF's pages, and a picture of each page that has hardly any. */
export async function readPages(file: string, range: PageRange): Promise<Pages> {
  const { getDocument } = await importPdfReader();
  const library = path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));
  const loading = getDocument({
    data: new Uint8Array(await readFile(file)),
    isEvalSupported: false,
    verbosity: 0,
    // Chinese text needs the character maps, and many scans need the image decoders.
    cMapUrl: `${library}/cmaps/`,
    standardFontDataUrl: `${library}/standard_fonts/`,
    wasmUrl: `${library}/wasm/`,
  });
  try {
    const document = await loading.promise.catch((error: unknown) => {
      const isLocked = errorName(error) === 'PasswordException';
      throw new Error(isLocked ? 'The PDF is protected by a password' : 'The PDF is damaged');
    });
    return await readRange(document, range);
  } finally {
    await loading.destroy();
  }
}

async function readRange(
  document: PDFDocumentProxy,
  { offset, limit, maxLength }: PageRange,
): Promise<Pages> {
  const { numPages } = document;
  if (offset > numPages) return { text: `The PDF has only ${numPages} pages.`, images: [] };
  const last = Math.min(numPages, offset + limit - 1);
  const images: ImageBlock[] = [];
  let shown = '';
  let number = offset;
  for (; number <= last && images.length < maxScannedPages; number++) {
    const page = await document.getPage(number);
    const text = await readText(page);
    if (shown !== '' && shown.length + text.length > maxLength) break;
    const image = text.length < minTextLength ? await render(document, page) : undefined;
    if (image) images.push(image);
    shown += `[Page ${number} of ${numPages}${image ? `, see picture ${images.length}` : ''}]\n${text}\n`;
  }
  if (number <= numPages) shown += `[The PDF goes on. Read more with offset ${number}]`;
  return { text: shown, images };
}

async function readText(page: PDFPageProxy): Promise<string> {
  const { items } = await page.getTextContent();
  return items
    .map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : ''))
    .join('')
    .trim();
}

async function render(
  document: PDFDocumentProxy,
  page: PDFPageProxy,
): Promise<ImageBlock | undefined> {
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: renderedSide / Math.max(width, height) });
  const factory = document.canvasFactory as CanvasFactory;
  const { canvas } = factory.create(Math.ceil(viewport.width), Math.ceil(viewport.height));
  await page.render({ canvas: canvas as never, viewport }).promise;
  return (await toModelImage(canvas.toBuffer('image/png')))?.block;
}
