import { readMarkdownText } from './markdown-text.ts';
import { readZip } from './read-zip.ts';
import { findAll, readXml } from './xml.ts';

/** Returns the text, headings, lists and tables of a Word document as Markdown. */
export async function readWord(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const content = await readXml(readZip(bytes), 'word/document.xml');
  const [body] = findAll(content, 'body');
  return body ? readBlocks(body).join('\n\n') : '';
}

function readBlocks(parent: Element): string[] {
  return Array.from(parent.children).flatMap((element) => {
    switch (element.localName) {
      case 'p':
        return readParagraph(element);
      case 'tbl':
        return [readTable(element)];
      // A content control wraps other blocks, such as a table of contents.
      case 'sdt':
      case 'sdtContent':
        return readBlocks(element);
      default:
        return [];
    }
  });
}

function readParagraph(paragraph: Element): string[] {
  const [style] = findAll(paragraph, 'pStyle');
  const name = Array.from(style?.attributes ?? [], ({ value }) => value).join(' ');
  const level = /^title$/i.test(name) ? 1 : Number(/^heading ?([1-6])$/i.exec(name)?.[1] ?? 0);
  const text = readMarkdownText(paragraph, level > 0 ? undefined : isBold);
  if (text === '') return [];
  if (level > 0) return [`${'#'.repeat(level)} ${text}`];
  if (findAll(paragraph, 'numPr').length === 0) return [text];
  return [`${'  '.repeat(depthOf(paragraph))}- ${text}`];
}

function isBold(run: Element): boolean {
  const [mark] = findAll(run, 'b');
  return mark !== undefined && !/^(?:0|false|off)$/.test(mark.attributes[0]?.value ?? '');
}

const maxListDepth = 8;

/** Returns the nesting level of a list item. */
function depthOf(paragraph: Element): number {
  const depth = Number(findAll(paragraph, 'ilvl')[0]?.attributes[0]?.value ?? 0);
  return Math.min(depth, maxListDepth);
}

function readTable(table: Element): string {
  const [head = [], ...rows] = findAll(table, 'tr').map((row) =>
    findAll(row, 'tc').map((cell) => readMarkdownText(cell)),
  );
  const lines = [head, head.map(() => '---'), ...rows];
  return lines.map((cells) => `| ${cells.join(' | ')} |`).join('\n');
}
