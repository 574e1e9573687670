import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import path from 'node:path';
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist';
import { errorName } from '#shared/errors.ts';
import { importPdfReader } from '#shared/import-pdf-reader.ts';
import type { ImageBlock } from '#shared/model-api/messages.ts';
import { toModelImage } from '../model/model-image.ts';
import { maxResultLength } from '../session/output-store.ts';
import { type ToolCall, type ToolOutput } from './tool.ts';

const maxFileBytes = 100 * 1024 * 1024;
const maxScannedPages = 5;
/** A page with less text, such as a scanner's stamp, is shown as a picture too. */
const minTextLength = 50;
const renderedSide = 1600;

interface CanvasFactory {
  create(width: number, height: number): { canvas: { toBuffer(type: 'image/png'): Buffer } };
}

interface PageRange {
  /** The first page, counted from 1. */
  offset: number;
  limit: number;
}

/** Returns the text of a PDF's pages, and a picture of each page that has hardly any. */
export async function readPdf(
  file: string,
  size: number,
  range: PageRange,
  call: ToolCall,
): Promise<ToolOutput> {
  if (size > maxFileBytes) throw new Error('The PDF is too large. Split it first');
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
    return await readPages(document, range, call);
  } finally {
    await loading.destroy();
  }
}

async function readPages(
  document: PDFDocumentProxy,
  { offset, limit }: PageRange,
  { signal, resultLimit = maxResultLength }: ToolCall,
): Promise<ToolOutput> {
  const { numPages } = document;
  if (offset > numPages) return { content: `The PDF has only ${numPages} pages.` };
  const last = Math.min(numPages, offset + limit - 1);
  const images: ImageBlock[] = [];
  let shown = '';
  let number = offset;
  for (; number <= last && images.length < maxScannedPages; number++) {
    signal.throwIfAborted();
    const page = await document.getPage(number);
    const text = await readText(page);
    if (shown !== '' && shown.length + text.length > resultLimit - 200) break;
    const image = text.length < minTextLength ? await render(document, page) : undefined;
    if (image) images.push(image);
    shown += `[Page ${number} of ${numPages}${image ? `, see picture ${images.length}` : ''}]\n${text}\n`;
  }
  if (number <= numPages) shown += `[The PDF goes on. Read more with offset ${number}]`;
  return { content: images.length > 0 ? [{ type: 'text', text: shown }, ...images] : shown };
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
