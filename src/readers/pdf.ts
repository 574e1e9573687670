import { readFile } from 'node:fs/promises';
import type { PDFiumDocument, PDFiumLibrary, PDFiumPage } from '@hyzyla/pdfium';
import { UnreadableFile } from './unreadable-file.ts';

let library: Promise<PDFiumLibrary> | undefined;

/** Runs `work` with an open PDF. Throws an `UnreadableFile` if it cannot be opened. */
export async function withPdf<Result>(
  file: string,
  work: (document: PDFiumDocument) => Result | Promise<Result>,
): Promise<Result> {
  library ??= import('@hyzyla/pdfium').then(({ PDFiumLibrary: Library }) => Library.init());
  const content = await readFile(file);
  const document = await (await library).loadDocument(content).catch((error: Error) => {
    throw new UnreadableFile(/password|security/i.test(error.message) ? 'encrypted' : 'damaged');
  });
  try {
    return await work(document);
  } catch (error) {
    // After such a failure, the library may have lost its state.
    if (error instanceof WebAssembly.RuntimeError) process.exit(1);
    throw error;
  } finally {
    document.destroy();
  }
}

/** Marks where a word was hyphenated at the end of a line. */
const joinedWord = /\u{FFFE}/gu;

export function readPageText(page: PDFiumPage): string {
  return page
    .getText()
    .replaceAll(joinedWord, '')
    .replaceAll(/(?<![ \t])[ \t]*\r?\n/g, '\n')
    .trim();
}

/** Returns a PNG picture of the page. At a scale of 1, a pixel is as large as a point. */
export async function drawPage(page: PDFiumPage, scale: number): Promise<Buffer> {
  const { data, width, height } = await page.render({ scale, renderFormFields: true });
  const { default: sharp } = await import('sharp');
  return sharp(data, { raw: { width, height, channels: 4 } })
    .png()
    .toBuffer();
}
