import type { Element } from '@xmldom/xmldom';
import { attribute, child, children, descendants } from '../ooxml/xml.ts';
import { parseIsoDate, parseTime, type Scalar, toError } from './formulas/values.ts';
import type { Cell } from './sheet.ts';

/** Spreadsheet programs write most rows and cells like this. */
const plainRowStart = /^<row r="(\d+)"(?: [^<>&/]*)?>/;
const plainCell =
  /<c r="([A-Z]+\d+)"(?: s="(\d+)")?(?: t="(s|str|inlineStr|n|b|e)")?(?:\/>|>(?:<f>([^<&\r]+)<\/f>)?(?:<v>([^<&\r]+)<\/v>|<is><t(?: xml:space="preserve")?>([^<&\r]*)<\/t><\/is>)?<\/c>)/y;

export interface StoredRow {
  element: Element;
  number: string | undefined;
  cells: StoredCell[];
}

interface StoredCell extends Pick<Cell, 'element' | 'value' | 'formula' | 'isArrayFormula'> {
  address: string | undefined;
  /** The cells with the same number share a formula, which has its text in the first cell only. */
  formulaGroup: string | undefined;
}

/** Reads the text of a shared string without formats. */
export function readPlainString(item: string): string | undefined {
  const [, text] = /^<si><t(?: xml:space="preserve")?>([^<&\r]*)<\/t>$/.exec(item) ?? [];
  return text === undefined ? undefined : decodeText(text);
}

/** Returns the text of a shared or inline string, without its phonetic guides. */
export function readString(item: Element | undefined): string {
  const texts = descendants(item, 't').filter(({ parentNode }) => parentNode?.localName !== 'rPh');
  const text = texts.map(({ textContent }) => textContent).join('');
  return decodeText(text);
}

/** Excel stores a carriage return as a code, for example in the exports of many other programs. */
function decodeText(text: string): string {
  return text.replaceAll('_x000D_', '\r');
}

/** Reads a row. The result refers to the elements that `keep` returns for those of the row and its cells. */
export function readRow(
  row: Element,
  sharedStrings: string[],
  keep = (element: Element) => element,
): StoredRow {
  const cells = children(row, 'c').map((element) => {
    const formula = child(element, 'f');
    return {
      element: keep(element),
      address: attribute(element, 'r'),
      value: readValue(element, sharedStrings),
      formula: formula?.textContent ?? undefined,
      formulaGroup: attribute(formula, 'si'),
      isArrayFormula: attribute(formula, 't') === 'array',
    };
  });
  return { element: keep(row), number: attribute(row, 'r'), cells };
}

/** Reads the text of a row if all its cells are plain, which is many times faster than parsing it. */
export function readPlainRow(
  text: string,
  sharedStrings: string[],
  findFormat: (index?: string) => Element,
): StoredRow | undefined {
  const [start, number] = plainRowStart.exec(text) ?? [];
  if (start === undefined) return undefined;
  const cells: StoredCell[] = [];
  for (let end = start.length; end < text.length; end = plainCell.lastIndex) {
    plainCell.lastIndex = end;
    const match = plainCell.exec(text);
    if (!match) return undefined;
    const [, address, format, type, formula, content, inlineText = ''] = match;
    const value =
      type === 'inlineStr'
        ? decodeText(inlineText)
        : decodeValue(type, content, formula !== undefined, sharedStrings);
    cells.push({ element: findFormat(format), address, value, formula, formulaGroup: undefined });
  }
  return { element: findFormat(), number, cells };
}

function readValue(element: Element, sharedStrings: string[]): Scalar | undefined {
  const type = attribute(element, 't');
  if (type === 'inlineStr') return readString(child(element, 'is'));
  const text = child(element, 'v')?.textContent ?? undefined;
  return decodeValue(type, text, child(element, 'f') !== undefined, sharedStrings);
}

function decodeValue(
  type: string | undefined,
  text: string | undefined,
  hasFormula: boolean,
  sharedStrings: string[],
): Scalar | undefined {
  if (type === 'str' && text !== undefined) return text;
  if (!text) return hasFormula ? undefined : null;
  if (type === 's') return sharedStrings[Number(text)] ?? '';
  if (type === 'd') return parseIsoDate(text.slice(0, 19)) ?? parseStoredTime(text) ?? text;
  if (type === 'e') return toError(text);
  return type === 'b' ? text === '1' : Number(text);
}

/** A time of day is stored alone or with the day before the first one. */
function parseStoredTime(text: string): number | undefined {
  const [, time = ''] = /^(?:1899-12-3[01]T)?(\d\d:\d\d(?::\d\d)?)/.exec(text) ?? [];
  return parseTime(time);
}
