import type { Element } from '@xmldom/xmldom';
import { attribute, child, children } from '../ooxml/xml.ts';

interface List {
  /** Lists that share a definition continue each other's numbers. */
  definition: string;
  levels: Map<number, Element>;
  /** The first numbers of the levels that this list counts anew when it uses them for the first time. */
  restarts: Map<number, number>;
}

const romanNumerals = [
  [1000, 'M'],
  [900, 'CM'],
  [500, 'D'],
  [400, 'CD'],
  [100, 'C'],
  [90, 'XC'],
  [50, 'L'],
  [40, 'XL'],
  [10, 'X'],
  [9, 'IX'],
  [5, 'V'],
  [4, 'IV'],
  [1, 'I'],
] as const;
const chineseDigits = '零一二三四五六七八九';
const chineseUnits = ['', '', '十', '百', '千'];

const valueOf = (parent: Element | undefined, name: string) =>
  attribute(child(parent, name), 'w:val');
const levelOf = (element: Element) => Number(attribute(element, 'w:ilvl') ?? 0);

/** Counts the items of a document's lists in their order. */
export class ListNumbers {
  readonly #root: Element | undefined;
  readonly #lists = new Map<string, List>();
  readonly #counters = new Map<string, (number | undefined)[]>();

  constructor(numbering: Element | undefined) {
    this.#root = numbering;
  }

  /** Returns the label of the next item as the document shows it, such as "(b)", or undefined for a bullet. */
  next(id: string, level: number): string | undefined {
    const { definition, levels, restarts } = this.#getList(id);
    const counters = (this.#counters.get(definition) ?? []).slice(0, level + 1);
    this.#counters.set(definition, counters);
    const startOf = (place: number) => Number(valueOf(levels.get(place), 'w:start') ?? 1);
    const previous = counters[level] ?? startOf(level) - 1;
    counters[level] = restarts.get(level) ?? previous + 1;
    restarts.delete(level);

    const own = levels.get(level);
    if ((valueOf(own, 'w:numFmt') ?? 'bullet') === 'bullet') return undefined;
    const isLegal = child(own, 'w:isLgl') !== undefined;
    return (valueOf(own, 'w:lvlText') ?? '').replace(/%(\d)/g, (_, digit) => {
      const place = Number(digit) - 1;
      const format = isLegal ? undefined : valueOf(levels.get(place), 'w:numFmt');
      return formatNumber(counters[place] ?? startOf(place), format);
    });
  }

  #getList(id: string): List {
    const known = this.#lists.get(id);
    if (known) return known;
    const list = children(this.#root, 'w:num').find((each) => attribute(each, 'w:numId') === id);
    const definition = valueOf(list, 'w:abstractNumId') ?? '';
    const levels = children(
      children(this.#root, 'w:abstractNum').find(
        (each) => attribute(each, 'w:abstractNumId') === definition,
      ),
      'w:lvl',
    );
    const overrides = children(list, 'w:lvlOverride');
    const replaced = overrides.flatMap((each) => children(each, 'w:lvl'));
    const added: List = {
      definition,
      levels: new Map([...levels, ...replaced].map((each) => [levelOf(each), each])),
      restarts: new Map(
        overrides.flatMap((each) => {
          const start = valueOf(each, 'w:startOverride');
          return start === undefined ? [] : [[levelOf(each), Number(start)]];
        }),
      ),
    };
    this.#lists.set(id, added);
    return added;
  }
}

function formatNumber(number: number, format = 'decimal'): string {
  if (format === 'none') return '';
  if (format === 'decimalZero') return String(number).padStart(2, '0');
  if (number < 1) return String(number);
  if (format.endsWith('Letter')) {
    // After "z" follows "aa" and then "bb".
    const letter = String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));
    return format === 'upperLetter' ? letter.toUpperCase() : letter;
  }
  if (format === 'upperRoman') return toRoman(number);
  if (format === 'lowerRoman') return toRoman(number).toLowerCase();
  return /^(?:chinese|taiwanese|japanese)Counting/.test(format)
    ? toChinese(number)
    : String(number);
}

function toRoman(number: number): string {
  let rest = number;
  let text = '';
  for (const [value, numeral] of romanNumerals) {
    for (; rest >= value; rest -= value) text += numeral;
  }
  return text;
}

/** Writes a number below 10,000, such as 一百零五. */
function toChinese(number: number): string {
  const digits = Array.from(String(number), Number);
  if (digits.length > 4) return String(number);
  return digits
    .map(
      (digit, index) => chineseDigits[digit]! + (digit ? chineseUnits[digits.length - index]! : ''),
    )
    .join('')
    .replace(/零+/g, '零')
    .replace(/^一(?=十)|零$/g, '');
}
