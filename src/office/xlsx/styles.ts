import type { Element } from '@xmldom/xmldom';
import { isDateFormat } from 'numfmt';
import * as z from 'zod';
import { InputError } from '../common/input-error.ts';
import type { OfficePackage } from '../ooxml/office-package.ts';
import {
  append,
  attribute,
  build,
  child,
  children,
  clone,
  descendants,
  escapeXml,
  insertInOrder,
  nextId,
  remove,
} from '../ooxml/xml.ts';
import type { Cell } from './sheet.ts';

const color = z.string().regex(/^[\da-f]{6}$/i, 'Write a colour as RRGGBB.');
const firstCustomFormatId = 164;
const builtInDateFormats = /^(?:1[4-9]|2[0-27-9]|3[0-6]|4[57]|5[0-8])$/;
const builtInNumberFormats = new Map([
  ['1', '0'],
  ['2', '0.00'],
  ['3', '#,##0'],
  ['4', '#,##0.00'],
  ['9', '0%'],
  ['10', '0.00%'],
]);
const builtInDurationFormat = '46';
const afterFontColor = ['sz', 'u', 'vertAlign', 'name', 'family', 'charset', 'scheme'];

export const formatFields = {
  format: z.string().optional(),
  bold: z.boolean().optional(),
  color: color.optional(),
  fill: color.optional(),
  align: z.enum(['left', 'center', 'right']).optional(),
  wrap: z.boolean().optional(),
};

type Format = z.infer<z.ZodObject<typeof formatFields>> & { indent?: number };

/** The cell formats of a workbook. Existing ones never change, because other cells share them. */
export class Styles {
  readonly #root: Element | undefined;
  readonly #formats: Element[];
  readonly #derived = new Map<string, number>();
  readonly #theme: Element | undefined;

  constructor(archive: OfficePackage, workbookPart: string) {
    const [theme] = archive.related(workbookPart, 'theme');
    this.#theme = theme ? archive.xml(theme) : undefined;
    const [part] = archive.related(workbookPart, 'styles');
    this.#root = part ? archive.xml(part) : undefined;
    this.#formats = children(child(this.#root, 'cellXfs'));
  }

  #formatOf(cell: Cell): Element | undefined {
    return this.#formats[Number(attribute(cell.element, 's') ?? 0)];
  }

  hasNumberFormat(cell: Cell): boolean {
    return (attribute(this.#formatOf(cell), 'numFmtId') ?? '0') !== '0';
  }

  isDate(cell: Cell): boolean {
    const { id, code } = this.#numberFormatOf(cell);
    return code ? isDateFormat(code) : builtInDateFormats.test(id);
  }

  /** Whether the cell shows a length of time, such as 42 hours, rather than a time of day. */
  isDuration(cell: Cell): boolean {
    const { id, code } = this.#numberFormatOf(cell);
    return code ? /\[(?:h+|m+|s+)\]/i.test(code) : id === builtInDurationFormat;
  }

  /** Returns the number format as Excel shows it in English. */
  codeOf(cell: Cell): string {
    const { id, code } = this.#numberFormatOf(cell);
    return code ?? builtInNumberFormats.get(id) ?? 'General';
  }

  /** Returns what the cell looks like, in the words of `format`, or an empty text for plain cells. */
  describe(cell: Cell): string {
    const find = (list: string, key: string) =>
      children(child(this.#root, list))[Number(attribute(this.#formatOf(cell), key) ?? 0)];
    const [font, plain] = [find('fonts', 'fontId'), children(child(this.#root, 'fonts'))[0]];
    const nameOf = (each: Element | undefined) =>
      ['name', 'sz'].flatMap((part) => attribute(child(each, part), 'val') ?? []).join(' ');
    const isBold = child(font, 'b') && attribute(child(font, 'b'), 'val') !== '0';
    const color = this.#colorOf(child(font, 'color'));
    const fill = this.#colorOf(child(find('fills', 'fillId'), 'patternFill', 'fgColor'));
    const code = this.codeOf(cell);
    return [
      isBold ? 'bold' : '',
      color && color !== this.#colorOf(child(plain, 'color')) ? `color ${color}` : '',
      fill ? `fill ${fill}` : '',
      !nameOf(font) || nameOf(font) === nameOf(plain) ? '' : `font ${nameOf(font)}`,
      code === 'General' ? '' : `format ${code}`,
    ]
      .filter(Boolean)
      .join(', ');
  }

  /** Returns a colour as RRGGBB. One of the theme is given without its tint. */
  #colorOf(color: Element | undefined): string | undefined {
    const scheme = children(descendants(this.#theme, 'a:clrScheme')[0]);
    // The file counts light before dark, and the theme lists dark first.
    const place = [1, 0, 3, 2][Number(attribute(color, 'theme'))] ?? attribute(color, 'theme');
    const [named] = children(scheme[Number(place ?? -1)]);
    return (
      attribute(color, 'rgb')?.slice(-6) ?? attribute(named, 'lastClr') ?? attribute(named, 'val')
    );
  }

  #numberFormatOf(cell: Cell): { id: string; code: string | undefined } {
    const id = attribute(this.#formatOf(cell), 'numFmtId') ?? '0';
    const custom = children(child(this.#root, 'numFmts')).find(
      (each) => attribute(each, 'numFmtId') === id,
    );
    return { id, code: attribute(custom, 'formatCode') };
  }

  /** Changes the given aspects of a cell's format and keeps the others. */
  apply(cell: Cell, format: Format): void {
    if (Object.values(format).every((value) => value === undefined)) return;
    const base = this.#formatOf(cell);
    if (!base) throw new InputError('The workbook has no cell formats to build on.');
    const key = JSON.stringify([attribute(cell.element, 's'), format]);
    if (!this.#derived.has(key)) this.#derived.set(key, this.#derive(base, format));
    cell.element.setAttribute('s', String(this.#derived.get(key)));
  }

  #derive(
    base: Element,
    { format, bold, color: textColor, fill, align, indent, wrap }: Format,
  ): number {
    const derived = clone(base);
    const use = (name: string, flag: string, id: number) => {
      derived.setAttribute(name, String(id));
      derived.setAttribute(flag, '1');
    };
    if (format) use('numFmtId', 'applyNumberFormat', this.#addNumberFormat(format));
    if (bold !== undefined || textColor)
      use('fontId', 'applyFont', this.#addFont(base, bold, textColor));
    if (fill) {
      const xml = `<fill><patternFill patternType="solid"><fgColor rgb="FF${fill}"/></patternFill></fill>`;
      use('fillId', 'applyFill', this.#add('fills', build(base, xml)));
    }
    if (align || wrap !== undefined) {
      const alignment =
        child(derived, 'alignment') ??
        insertInOrder(derived, build(base, '<alignment/>'), ['protection', 'extLst']);
      if (align) alignment.setAttribute('horizontal', align);
      if (indent !== undefined) alignment.setAttribute('indent', String(indent));
      if (wrap !== undefined) alignment.setAttribute('wrapText', wrap ? '1' : '0');
      derived.setAttribute('applyAlignment', '1');
    }
    this.#formats.push(derived);
    return this.#add('cellXfs', derived);
  }

  #addFont(base: Element, bold?: boolean, textColor?: string): number {
    const font = clone(
      children(child(this.#root, 'fonts'))[Number(attribute(base, 'fontId') ?? 0)]!,
    );
    if (bold !== undefined) remove(child(font, 'b'));
    if (bold) font.insertBefore(build(font, '<b/>'), font.firstChild);
    if (textColor) {
      remove(child(font, 'color'));
      insertInOrder(font, build(font, `<color rgb="FF${textColor}"/>`), afterFontColor);
    }
    return this.#add('fonts', font);
  }

  #addNumberFormat(code: string): number {
    const root = this.#root!;
    const list =
      child(root, 'numFmts') ?? insertInOrder(root, build(root, '<numFmts/>'), ['fonts']);
    const existing = children(list).find((each) => attribute(each, 'formatCode') === code);
    if (existing) return Number(attribute(existing, 'numFmtId'));
    const id = nextId(children(list), 'numFmtId', firstCustomFormatId);
    append(list, `<numFmt numFmtId="${id}" formatCode="${escapeXml(code)}"/>`);
    list.setAttribute('count', String(children(list).length));
    return id;
  }

  /** Appends an element to one of the lists, and returns its index. */
  #add(listName: string, element: Element): number {
    const list = child(this.#root, listName)!;
    list.appendChild(element);
    const count = children(list).length;
    list.setAttribute('count', String(count));
    return count - 1;
  }
}
