import path from 'node:path';
import type { PDFPageProxy } from 'pdfjs-dist';
import * as z from 'zod';
import { alignCells, type TextPiece } from '#shared/files/align-cells.ts';
import { writeOutputFile } from '../common/files.ts';
import { InputError } from '../common/input-error.ts';
import { loadCanvas } from '../common/load-canvas.ts';
import { parseNumberList, printNumbered } from '../common/paging.ts';
import { openForReading } from './load-reader.ts';

/** A tool's answer holds no more pictures. */
const maxRenderedPages = 10;
const renderedPixels = 1400;
const jpegQuality = 85;

const annotationSchema = z.object({
  fieldName: z.string().optional(),
  fieldValue: z.unknown().optional(),
  checkBox: z.boolean().optional(),
  buttonValue: z.string().nullish(),
  options: z.array(z.object({ displayValue: z.string() })).optional(),
  subtype: z.string().nullish(),
  contentsObj: z.object({ str: z.string() }).optional(),
});

/** Returns the text, form fields and comments of each page. */
export async function readPdf(file: string, list?: string): Promise<string> {
  const pdf = await openForReading(file);
  const body = await printNumbered(
    parseNumberList(list, pdf.numPages, { isForReading: true }),
    'pages',
    async (number) => {
      const page = await pdf.getPage(number);
      const { width, height } = page.getViewport({ scale: 1 });
      return [
        `\n## Page ${number} (${Math.round(width)} × ${Math.round(height)} pt)`,
        (await readText(page)) || '(No text. If the page is a scan, look at it with "render".)',
        ...(await page.getAnnotations()).flatMap(describeAnnotation),
      ].join('\n');
    },
  );
  return `${pdf.numPages} pages\n${body}`;
}

/** Returns the text of one page, with the cells of its tables below each other. */
export async function readText(page: PDFPageProxy): Promise<string> {
  const { items } = await page.getTextContent();
  const lines: TextPiece[][] = [[]];
  let isBehindGap = false;
  for (const item of items) {
    if (!('str' in item)) continue;
    const [size, left] = [item.transform[0], item.transform[4]].map(Number) as [number, number];
    const right = left + item.width;
    const line = lines.at(-1)!;
    const last = line.at(-1);
    const isGap = item.str === ' ' && item.width > Math.abs(size);
    if (item.str && !isGap) {
      if (last && !isBehindGap) Object.assign(last, { text: last.text + item.str, right });
      else line.push({ text: item.str, left, right });
    }
    isBehindGap = isGap;
    if (item.hasEOL) lines.push([]);
  }
  return alignCells(lines).trim();
}

function describeAnnotation(annotation: unknown): string[] {
  const { fieldName, fieldValue, checkBox, buttonValue, options, subtype, contentsObj } =
    annotationSchema.safeParse(annotation).data ?? {};
  if (!fieldName)
    return contentsObj?.str && subtype !== 'Popup' ? [`(comment) ${contentsObj.str}`] : [];
  const choices = checkBox
    ? 'true | false'
    : (buttonValue ?? options?.map(({ displayValue }) => displayValue).join(' | '));
  const value = checkBox ? Boolean(fieldValue) && fieldValue !== 'Off' : (fieldValue ?? '');
  return [`(field "${fieldName}"${choices ? `: ${choices}` : ''}) ${JSON.stringify(value)}`];
}

/**
 * Prints pages as pictures, which the agent's shell tool shows: each is a line with a data address. With a folder, saves
 * them as PNG files instead, and returns their paths.
 */
export async function renderPdf(file: string, list?: string, folder?: string): Promise<string> {
  const library = loadCanvas();
  if (!library)
    throw new InputError(
      'Pages cannot be rendered here, because the drawing library is out of reach.',
    );
  const pdf = await openForReading(file, library);
  const numbers = parseNumberList(list, pdf.numPages, { isForReading: true });
  const lines = [];
  for (const number of numbers.slice(0, maxRenderedPages)) {
    const page = await pdf.getPage(number);
    const { width, height } = page.getViewport({ scale: 1 });
    const viewport = page.getViewport({ scale: renderedPixels / Math.max(width, height) });
    const canvas = library.createCanvas(Math.ceil(viewport.width), Math.ceil(viewport.height));
    await page.render({ canvas: canvas as unknown as HTMLCanvasElement, viewport }).promise;
    if (folder === undefined) {
      const data = canvas.toBuffer('image/jpeg', jpegQuality).toString('base64');
      lines.push(`Page ${number} of ${pdf.numPages}`, `data:image/jpeg;base64,${data}`);
    } else {
      const target = path.resolve(folder, `${path.parse(file).name}-page-${number}.png`);
      writeOutputFile(target, canvas.toBuffer('image/png'));
      lines.push(target);
    }
  }
  const next = numbers[maxRenderedPages];
  if (next) lines.push(`(More follows. Continue with --pages ${next}-${numbers.at(-1)})`);
  return lines.join('\n');
}
