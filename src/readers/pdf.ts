import { readFile } from 'node:fs/promises';
import type { PDFiumDocument, PDFiumLibrary, PDFiumPage } from '@hyzyla/pdfium';
import { alignCells, type TextPiece } from '#shared/files/align-cells.ts';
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

/** What the library has besides its own types, in the units of the page. */
interface PageText {
  _FPDFText_LoadPage: (page: number) => number;
  _FPDFText_ClosePage: (text: number) => void;
  _FPDFText_CountChars: (text: number) => number;
  _FPDFText_GetTextIndexFromCharIndex: (text: number, character: number) => number;
  /** Stores left, top, right and bottom. */
  _FPDFText_GetLooseCharBox: (text: number, character: number, box: number) => number;
  wasmExports: { malloc: (size: number) => number; free: (address: number) => void };
  HEAPU8: Uint8Array;
}

/** Returns the text of the page with the cells of its tables below each other. */
export function readPageLayout(page: PDFiumPage): string {
  const boxes = measureCharacters(page);
  let offset = 0;
  const lines = page
    .getText()
    .split(/(?<=\n)/)
    .map((line) => {
      const pieces: TextPiece[] = [];
      let end = -Infinity;
      for (const { 0: word, index } of line.matchAll(/\S+/g)) {
        const [left = 0, top = 0, , bottom = 0] = boxes.get(offset + index) ?? [];
        const [, , right = left] = boxes.get(offset + index + word.length - 1) ?? [];
        const last = pieces.at(-1);
        // No blank between two words is as wide as the line is high.
        if (last && left - end < top - bottom)
          Object.assign(last, { text: `${last.text} ${word}`, right });
        else pieces.push({ text: word, left, right });
        end = right;
      }
      offset += line.length;
      return pieces;
    });
  return alignCells(lines).replaceAll(joinedWord, '').replace(/^\n+/, '').trimEnd();
}

/** Returns the boxes of all characters by their place in the text. */
function measureCharacters(page: PDFiumPage): Map<number, Float32Array> {
  const { module: library, pageIdx } = page as unknown as { module: PageText; pageIdx: number };
  const text = library._FPDFText_LoadPage(pageIdx);
  const address = library.wasmExports.malloc(16);
  const boxes = new Map<number, Float32Array>();
  try {
    for (let character = library._FPDFText_CountChars(text) - 1; character >= 0; character--) {
      library._FPDFText_GetLooseCharBox(text, character, address);
      const box = new Float32Array(library.HEAPU8.slice(address, address + 16).buffer);
      boxes.set(library._FPDFText_GetTextIndexFromCharIndex(text, character), box);
    }
    return boxes;
  } finally {
    library.wasmExports.free(address);
    library._FPDFText_ClosePage(text);
  }
}

/** Returns a PNG picture of the page. At a scale of 1, a pixel is as large as a point. */
export async function drawPage(page: PDFiumPage, scale: number): Promise<Buffer> {
  const { data, width, height } = await page.render({ scale, renderFormFields: true });
  const { default: sharp } = await import('sharp');
  return sharp(data, { raw: { width, height, channels: 4 } })
    .png()
    .toBuffer();
}
