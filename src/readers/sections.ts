import { readFile } from 'node:fs/promises';
import type { FileRequests } from '#platform/reader-process/requests.ts';
import { decodeText, isBinary } from '#shared/decode-text.ts';
import { htmlToText } from './html-text.ts';
import type { Section, SourceFailure } from '#shared/knowledge-bases/records.ts';
import { InputError } from '../office/common/input-error.ts';
import { UnreadableFile } from './unreadable-file.ts';

const readers: Record<string, (file: string) => Section[] | Promise<Section[]>> = {
  '.md': readText,
  '.markdown': readText,
  '.txt': readText,
  '.csv': readText,
  '.html': readHtml,
  '.htm': readHtml,
  '.pdf': readPdf,
  '.docx': readDocument,
  '.xlsx': readWorkbook,
  '.pptx': readPresentation,
};

/** A workbook of a few kilobytes can repeat a long text in every cell. */
const maxTextLength = 32 * 1024 * 1024;

/** Returns the sections of a file that hold text, or why there are none. */
export async function extractSections(
  file: string,
  { extension, isForSearch }: FileRequests['sections']['input'],
): Promise<Section[] | { failure: SourceFailure }> {
  try {
    const isScanned = isForSearch && /^\.(?:docx|xlsx|pptx)$/.test(extension);
    const sections = isScanned ? [await scan(file)] : ((await readers[extension]?.(file)) ?? []);
    const length = sections.reduce((sum, { text }) => sum + text.length, 0);
    if (length > maxTextLength) return { failure: 'too-large' };
    const filled = sections.filter(({ text }) => text.trim()).flatMap(cut);
    return filled.length > 0 ? filled : { failure: 'no-text' };
  } catch (error) {
    if (error instanceof UnreadableFile) return { failure: error.reason };
    return { failure: error instanceof InputError ? reasonOf(error) : 'damaged' };
  }
}

/** A message holds 8 MB, so longer sections come in parts. */
const maxSectionLength = 1024 * 1024;

function cut(section: Section): Section[] {
  const { text } = section;
  const parts: Section[] = [];
  for (let start = 0; start < text.length;) {
    const limit = start + maxSectionLength;
    const lineEnd = limit < text.length ? text.lastIndexOf('\n', limit) + 1 : text.length;
    const end = lineEnd > start ? lineEnd : limit;
    parts.push({ ...section, text: text.slice(start, end) });
    start = end;
  }
  return parts;
}

async function scan(file: string): Promise<Section> {
  const { scanOfficeFile } = await import('./search-text.ts');
  return { text: scanOfficeFile(file) };
}

/** The readers explain themselves to agents, in words. */
function reasonOf({ message }: InputError): SourceFailure {
  if (/is encrypted/.test(message)) return 'encrypted';
  if (/is too large|would unpack to more/.test(message)) return 'too-large';
  return /old binary Office format/.test(message) ? 'unsupported' : 'damaged';
}

async function readText(file: string): Promise<Section[]> {
  return splitAtHeadings((await readDecoded(file)).split(/\r?\n/));
}

async function readHtml(file: string): Promise<Section[]> {
  const text = await htmlToText(await readDecoded(file), 'about:blank');
  return splitAtHeadings(text.split('\n'));
}

async function readDecoded(file: string): Promise<string> {
  const bytes = await readFile(file);
  if (isBinary(bytes)) throw new UnreadableFile('damaged');
  return decodeText(bytes);
}

/** Starts a section at each Markdown heading outside of code blocks. */
export function splitAtHeadings(lines: readonly string[]): Section[] {
  const sections: { heading?: string; lines: string[] }[] = [{ lines: [] }];
  let isCode = false;
  for (const line of lines) {
    if (/^\s*(?:```|~~~)/.test(line)) isCode = !isCode;
    const heading = isCode ? undefined : /^#{1,6}\s+(\S.*?)(?<!\s)\s*(?<!#)#*$/.exec(line)?.[1];
    if (heading) sections.push({ heading, lines: [line] });
    else sections.at(-1)?.lines.push(line);
  }
  return sections.map(({ heading, lines: content }) => ({
    ...(heading && { heading }),
    text: content.join('\n').trim(),
  }));
}

async function readPdf(file: string): Promise<Section[]> {
  const { readPageText, withPdf } = await import('./pdf.ts');
  return withPdf(file, (document) =>
    Array.from(document.pages(), (page) => ({ page: page.number + 1, text: readPageText(page) })),
  );
}

async function readDocument(file: string): Promise<Section[]> {
  const { listBlockTexts } = await import('../office/docx/read.ts');
  return splitAtHeadings(listBlockTexts(file).join('\n\n').split('\n'));
}

async function readWorkbook(file: string): Promise<Section[]> {
  const { OfficePackage } = await import('../office/ooxml/office-package.ts');
  const { Workbook } = await import('../office/xlsx/workbook.ts');
  const { Calculator } = await import('../office/xlsx/formulas/calculator.ts');
  const { describeCell } = await import('../office/xlsx/read.ts');
  const workbook = new Workbook(OfficePackage.open(file), { isReadOnly: true });
  // Some programs store formulas without their values.
  new Calculator(workbook).run();
  return workbook.sheets.map((sheet) => {
    const rows: string[] = [];
    const width = sheet.lastContentColumn;
    for (let row = 1; row <= sheet.lastRow; row++) {
      if (!sheet.hasContent(row)) continue;
      const cells = Array.from({ length: width }, (_, index) =>
        describeCell(workbook, sheet.find(row, index + 1), false),
      );
      // Where empty rows are left out, the reader could not count on.
      const address = sheet.hasContent(row - 1) || row === 1 ? '' : `A${row}: `;
      rows.push(address + cells.join(' | '));
    }
    return { heading: sheet.name, text: rows.join('\n') };
  });
}

async function readPresentation(file: string): Promise<Section[]> {
  const { Presentation } = await import('../office/pptx/presentation.ts');
  const { listShapes, findNotes } = await import('../office/pptx/presentation.ts');
  const { readParagraph } = await import('../office/pptx/shape-text.ts');
  const { descendants } = await import('../office/ooxml/xml.ts');
  return new Presentation(file).listSlides().map((slide, index) => {
    const shapes = [...listShapes(slide), findNotes(slide)?.shape];
    const lines = shapes.flatMap((shape) => descendants(shape, 'a:p').map(readParagraph));
    return { page: index + 1, text: lines.filter(Boolean).join('\n') };
  });
}
