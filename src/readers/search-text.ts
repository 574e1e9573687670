import { readInputFile } from '../office/common/files.ts';
import { unpack } from '../office/ooxml/archive.ts';

const textParts =
  /^(?:word\/(?:document|footnotes|endnotes|comments|header\d*|footer\d*)|xl\/(?:workbook|styles|sharedStrings|comments\d*|worksheets\/[^/]+)|ppt\/(?:slides|notesSlides|comments)\/[^/]+)\.xml$/;

/**
 * Returns the text of a Word, Excel or PowerPoint file for finding words in it. Scanning the XML takes a tenth of the time
 * that parsing it takes. The numbers of lists and the results of formulas that were never calculated are missing.
 */
export function scanOfficeFile(file: string): string {
  const parts = unpack(readInputFile(file), file, (name) => textParts.test(name));
  const xml = new Map(Array.from(parts, ([name, bytes]) => [name, Buffer.from(bytes).toString()]));
  const strings = [...(xml.get('xl/sharedStrings.xml') ?? '').matchAll(sharedString)].map(
    ([item]) => scanParagraphs(item).replaceAll('\n', ' '),
  );
  const dates = findDateStyles(xml.get('xl/styles.xml') ?? '');
  const start = /date1904="(?:1|true)"/.test(xml.get('xl/workbook.xml') ?? '') ? 24_107 : 25_569;
  return Array.from(xml, ([name, content]) => {
    if (name.startsWith('xl/worksheets/')) return scanSheet(content, strings, dates, start);
    return /^xl\/(?!comments)/.test(name) ? '' : scanParagraphs(content);
  }).join('\n');
}

const sharedString = /<(?:\w+:)?si[ >].*?(?:<\/(?:\w+:)?si>|$)/gs;
const textOrBreak =
  /<(?:\w+:)?t(?: [^<>]*)?>([^<]*)<|<(?:\w+:)?(?:tab|br|cr)(?: [^<>]*)?\/>|<\/(?:\w+:)?p>/g;
const cellOrEnd = /<(?:\w+:)?c((?: [^<>]*)?[^/<>])?>(.*?)(?:<\/(?:\w+:)?c>|$)|<\/(?:\w+:)?row>/gs;

function scanParagraphs(xml: string): string {
  let text = '';
  for (const [tag, content] of xml.matchAll(textOrBreak)) {
    text += content ?? (tag.endsWith('/>') ? ' ' : '\n');
  }
  return decodeEntities(text);
}

function scanSheet(
  xml: string,
  strings: readonly string[],
  dates: ReadonlySet<number>,
  start: number,
): string {
  const rows: string[] = [];
  let cells: string[] = [];
  for (const [, attributes = '', content] of xml.matchAll(cellOrEnd)) {
    if (content === undefined) {
      rows.push(cells.join(' | '));
      cells = [];
      continue;
    }
    const value = /<(?:\w+:)?v>([^<]*)/.exec(content)?.[1];
    const type = / t="(\w+)"/.exec(attributes)?.[1];
    if (value === undefined) cells.push(scanParagraphs(content));
    else if (type === 's') cells.push(strings[Number(value)] ?? '');
    else if (type && type !== 'n') cells.push(decodeEntities(value));
    else {
      const isDate = dates.has(Number(/ s="(\d+)"/.exec(attributes)?.[1] ?? 0));
      cells.push(isDate ? toDate(Number(value) - start, value) : value);
    }
  }
  return rows.join('\n');
}

/** Returns the numbers of the cell styles that show a date. */
function findDateStyles(styles: string): Set<number> {
  const formats = [...styles.matchAll(/<(?:\w+:)?numFmt ([^<>]*)>/g)]
    .filter(([, format = '']) => /formatCode="(?:[^"]*[^\w"])?[dy]+\W/i.test(format))
    .map(([, format = '']) => / ?numFmtId="(\d+)"/.exec(format)?.[1]);
  const list = /<(?:\w+:)?cellXfs.*?(?:<\/(?:\w+:)?cellXfs>|$)/s.exec(styles)?.[0] ?? '';
  const ids = [...list.matchAll(/<(?:\w+:)?xf [^<>]*?numFmtId="(\d+)"/g)].map(([, id]) => id);
  const isDate = (id?: string): boolean => /^(?:1[4-7]|22)$/.test(id ?? '') || formats.includes(id);
  return new Set(ids.flatMap((id, index) => (isDate(id) ? [index] : [])));
}

function toDate(daysSince1970: number, value: string): string {
  const date = new Date(Math.round(daysSince1970 * 86_400) * 1000);
  return Number.isNaN(date.getTime()) ? value : date.toISOString().slice(0, 10);
}

const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

function decodeEntities(text: string): string {
  if (!text.includes('&')) return text;
  return text.replaceAll(/&(?:#(x?)([\da-f]{1,6})|(\w+));/gi, (all, hex, code, name) => {
    if (name) return entities[name] ?? all;
    const point = Number.parseInt(code, hex ? 16 : 10);
    return point <= 0x10_ffff ? String.fromCodePoint(point) : all;
  });
}
