import type { PDFiumDocument, PDFiumPage } from '@hyzyla/pdfium';
import type { ImageBlock } from '#shared/model-api/messages.ts';
import type { FileRequests, PageRange } from '#platform/reader-process/requests.ts';
import { toModelImage } from './model-image.ts';
import { drawPage, readPageLayout, withPdf } from './pdf.ts';

const maxScannedPages = 5;
/** A page with less text, such as a scanner's stamp, is shown as a picture too. */
const minTextLength = 50;
const renderedSide = 1600;

type Pages = FileRequests['pdfPages']['output'];

/** Returns the text of a PDF's pages, and a picture of each page that has hardly any. */
export function readPages(file: string, range: PageRange): Promise<Pages> {
  return withPdf(file, (document) => readRange(document, range));
}

async function readRange(
  document: PDFiumDocument,
  { offset, limit, maxLength }: PageRange,
): Promise<Pages> {
  const count = document.getPageCount();
  if (offset > count) return { text: `The PDF has only ${count} pages.`, images: [] };
  const last = Math.min(count, offset + limit - 1);
  const images: ImageBlock[] = [];
  let shown = '';
  let number = offset;
  for (; number <= last && images.length < maxScannedPages; number++) {
    const page = document.getPage(number - 1);
    const text = readPageLayout(page);
    if (shown !== '' && shown.length + text.length > maxLength) break;
    const image = text.length < minTextLength ? await render(page) : undefined;
    if (image) images.push(image);
    shown += `[Page ${number} of ${count}${image ? `, see picture ${images.length}` : ''}]\n${text}\n`;
  }
  if (number <= count) shown += `[The PDF goes on. Read more with offset ${number}]`;
  return { text: shown, images };
}

async function render(page: PDFiumPage): Promise<ImageBlock | undefined> {
  const { originalWidth, originalHeight } = page.getOriginalSize();
  const scale = renderedSide / Math.max(originalWidth, originalHeight);
  return (await toModelImage(await drawPage(page, scale)))?.block;
}
