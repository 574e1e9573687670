import type { Element } from '@xmldom/xmldom';
import { InputError } from '../common/input-error.ts';
import type { OfficePackage } from '../ooxml/office-package.ts';
import {
  append,
  attribute,
  build,
  child,
  children,
  descendants,
  escapeXml,
  insertInOrder,
  is,
  namespaces,
  nextId,
  parseXml,
  remove,
} from '../ooxml/xml.ts';
import { type Area, maxColumn, maxRow, parseArea, unquoteSheetName } from './address.ts';
import { describeSheetName, toSheetName } from './entry.ts';
import { Calculator } from './formulas/calculator.ts';
import { lacksValue, Sheet } from './sheet.ts';
import { readPlainRow, readPlainString, readRow, readString } from './stored-rows.ts';
import { Styles } from './styles.ts';

const worksheetType = 'application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml';
const afterCalculationSettings =
  `oleSize customWorkbookViews pivotCaches smartTagPr smartTagTypes webPublishing
  fileRecoveryPr webPublishObjects extLst`.split(/\s+/);
/** Some workbooks count their days from 1904 instead of 1900. */
const daysFrom1900To1904 = 1462;

export class Workbook {
  readonly archive: OfficePackage;
  readonly root: Element;
  readonly styles: Styles;
  readonly sheets: Sheet[];
  /** Added to a stored date, this gives the usual serial number. */
  readonly dateOffset: number;
  /** What the user should check after the edits. */
  readonly notes: string[] = [];
  readonly #part: string;
  readonly #strings: string[];
  readonly #edited = new Set<Sheet>();

  /** A workbook that is only read opens many times faster, and faster still if one sheet is enough. */
  constructor(
    archive: OfficePackage,
    { isReadOnly = false, only }: { isReadOnly?: boolean; only?: string } = {},
  ) {
    this.archive = archive;
    this.#part = archive.mainPart('workbook', 'Excel (.xlsx)');
    this.root = archive.xml(this.#part);
    this.styles = new Styles(archive, this.#part);
    this.#strings = archive
      .related(this.#part, 'sharedStrings')
      .flatMap((part) => archive.readEach(part, 'si', readString, readPlainString).items);
    if (!isReadOnly) {
      const parts = this.#listEntries().map((entry) => archive.targetOf(this.#part, entry));
      if (!archive.isParsable(parts.filter((part) => part !== undefined))) {
        throw new InputError(
          'This workbook is too large to be changed here: its sheets together hold more than about 600,000 cells. ' +
            'Reading it still works. Tell the user to save the sheet or the rows in question as a workbook of their own ' +
            'in their spreadsheet program, and change that one.',
        );
      }
    }
    const load = (entries: Element[]) =>
      entries.flatMap((entry) => this.#loadEntry(entry, isReadOnly));
    const wanted = load(this.#listEntries().filter((entry) => isNamed(entry, only)));
    // A formula without a value may have to read any other sheet.
    const isEnough = wanted.length > 0 && !wanted[0]!.listCells().some(lacksValue);
    this.sheets = isEnough ? wanted : load(this.#listEntries());
    const uses1904 = /^(?:1|true)$/.test(
      attribute(child(this.root, 'workbookPr'), 'date1904') ?? '',
    );
    this.dateOffset = uses1904 ? daysFrom1900To1904 : 0;
  }

  get isEdited(): boolean {
    return this.#edited.size > 0;
  }

  #listEntries(): Element[] {
    return children(child(this.root, 'sheets'));
  }

  #loadEntry(entry: Element, isReadOnly: boolean): Sheet[] {
    const part = this.archive.targetOf(this.#part, entry);
    if (!part) return [];
    const name = attribute(entry, 'name') ?? '';
    const sheet = isReadOnly ? this.#loadForReading(name, part) : this.#load(name, part);
    return is(sheet.root, 'worksheet') ? [sheet] : [];
  }

  #load(name: string, part: string): Sheet {
    const root = this.archive.xml(part);
    const rows = children(child(root, 'sheetData'), 'row');
    return new Sheet(
      name,
      part,
      root,
      rows.map((row) => readRow(row, this.#strings)),
    );
  }

  /** Keeps one element for each cell format, because the others would take most of the time and memory. */
  #loadForReading(name: string, part: string): Sheet {
    const formats = new Map<string, Element>();
    const findFormat = (index = '0') => {
      const format =
        formats.get(index) ?? parseXml(`<c s="${escapeXml(index)}"/>`).documentElement!;
      formats.set(index, format);
      return format;
    };
    const { root, items } = this.archive.readEach(
      part,
      'row',
      (row) => readRow(row, this.#strings, (element) => findFormat(attribute(element, 's'))),
      (text) => readPlainRow(text, this.#strings, findFormat),
    );
    return new Sheet(name, part, root, items);
  }

  findSheet(name: string): Sheet | undefined {
    const toKey = (text: string) => toSheetName(text).toLowerCase();
    return this.sheets.find((sheet) => toKey(sheet.name) === toKey(name));
  }

  /** Returns the sheets that a reference names, such as "Jan" or "Jan:Mar". */
  findSheets(name: string): Sheet[] {
    const ends = name.split(':').map((end) => this.sheets.indexOf(this.findSheet(end)!));
    return ends.includes(-1) ? [] : this.sheets.slice(Math.min(...ends), Math.max(...ends) + 1);
  }

  /** Returns whether the user does not see the sheet. */
  isHidden({ name }: Sheet): boolean {
    const entry = this.#listEntries().find((each) => attribute(each, 'name') === name);
    return /hidden$/i.test(attribute(entry, 'state') ?? '');
  }

  /** Returns the named sheet. The name may be left out if there is only one. */
  getSheet(name?: string): Sheet {
    const sheet =
      name === undefined && this.sheets.length === 1 ? this.sheets[0] : this.findSheet(name ?? '');
    if (sheet) return sheet;
    throw new InputError(
      `Name one of these sheets: ${this.sheets.map((each) => `"${each.name}"`).join(', ')}.`,
    );
  }

  /** Returns what a reference such as "B2:B9" or "My costs!A1" names. The sheet's name needs no quotes. */
  locate(reference: string, home: Sheet): { sheet: Sheet; area: Area } {
    const end = reference.lastIndexOf('!');
    const sheet = end < 0 ? home : this.getSheet(unquoteSheetName(reference.slice(0, end)));
    return { sheet, area: parseArea(reference.slice(end + 1)) };
  }

  /** Returns the named sheet, prepared for changes to its cells. */
  editSheet(name?: string): Sheet {
    const sheet = this.getSheet(name);
    if (!this.#edited.has(sheet)) sheet.makeExplicit();
    this.#edited.add(sheet);
    return sheet;
  }

  /** Reads a sheet's cells again after its XML was rearranged. */
  reload(sheet: Sheet): Sheet {
    const reloaded = this.#load(sheet.name, sheet.part);
    const changed = new Set(
      sheet.listCells().flatMap((cell) => (cell.isChanged ? [cell.element] : [])),
    );
    for (const cell of reloaded.listCells()) cell.isChanged = changed.has(cell.element);
    this.sheets[this.sheets.indexOf(sheet)] = reloaded;
    return reloaded;
  }

  /** Returns the name that a sheet can get. Throws if another one has it. */
  #admitName(wanted: string, owner?: Sheet): string {
    const name = toSheetName(wanted);
    const holder = this.findSheet(name);
    if (holder && holder !== owner) throw new InputError(`The sheet "${name}" exists already.`);
    this.notes.push(...describeSheetName(wanted));
    return name;
  }

  /** Changes only the name itself, and returns it as Excel accepts it. */
  renameSheet(before: string, wanted: string): string {
    const sheet = this.getSheet(before);
    const name = this.#admitName(wanted, sheet);
    const entry = this.#listEntries().find((each) => attribute(each, 'name') === sheet.name);
    entry!.setAttribute('name', name);
    sheet.name = name;
    return name;
  }

  addSheet(wanted: string): void {
    const name = this.#admitName(wanted);
    const xml =
      `<worksheet xmlns="${namespaces['']}"><sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>` +
      '<dimension ref="A1"/><sheetFormatPr defaultRowHeight="15"/><sheetData/>' +
      '<pageSetup fitToHeight="0"/></worksheet>';
    const part = this.archive.add('xl/worksheets/sheet.xml', worksheetType, xml);
    const id = this.archive.relate(this.#part, 'worksheet', part);
    const sheetId = nextId(this.#listEntries(), 'sheetId');
    append(
      child(this.root, 'sheets')!,
      `<sheet name="${escapeXml(name)}" sheetId="${sheetId}" r:id="${id}"/>`,
    );
    this.sheets.push(this.#load(name, part));
  }

  /** Lists the references to ranges of a sheet from which pivot tables take their data. */
  listPivotSources(sheet: string): Element[] {
    return this.archive
      .related(this.#part, 'pivotCacheDefinition')
      .flatMap((part) => descendants(this.archive.xml(part), 'worksheetSource'))
      .filter(
        (source) =>
          attribute(source, 'sheet')?.toLowerCase() === sheet.toLowerCase() &&
          source.hasAttribute('ref') &&
          !attribute(source, 'r:id'),
      );
  }

  listNames(): Element[] {
    return children(child(this.root, 'definedNames'));
  }

  /** Returns the formula of a defined name. One that is local to the sheet hides a global one. */
  findName(name: string, sheet: Sheet): string | undefined {
    const index = this.#listEntries().findIndex((entry) => attribute(entry, 'name') === sheet.name);
    const matches = this.listNames().filter(
      (each) => attribute(each, 'name')?.toLowerCase() === name.toLowerCase(),
    );
    const inScope = (scope?: string) =>
      matches.find((each) => attribute(each, 'localSheetId') === scope);
    return (inScope(String(index)) ?? inScope())?.textContent ?? undefined;
  }

  /** Limits whole columns and rows to the part that is in use. */
  clip(area: Area, sheet: Sheet): Area {
    // Whole columns of different sheets must have the same length when a formula pairs them.
    const lastRow = Math.max(area.top, ...this.sheets.map((each) => each.lastRow));
    return {
      ...area,
      bottom: area.bottom === maxRow ? lastRow : area.bottom,
      right: area.right === maxColumn ? Math.max(area.left, sheet.lastColumn) : area.right,
    };
  }

  /** Stores the values of the formulas, and returns what the user should check. */
  calculate(): string[] {
    const problems = new Calculator(this).run();
    // The chain lists the cells that had formulas, and Excel reports a stale one as damage.
    const chains = this.archive
      .relationships(this.#part)
      .filter(({ kind }) => kind === 'calcChain');
    remove(...chains.map(({ element }) => element));
    const settings =
      child(this.root, 'calcPr') ??
      insertInOrder(this.root, build(this.root, '<calcPr/>'), afterCalculationSettings);
    settings.setAttribute('fullCalcOnLoad', '1');
    return [...this.notes, ...problems];
  }
}

function isNamed(entry: Element, name: string | undefined): boolean {
  return attribute(entry, 'name')?.toLowerCase() === name?.toLowerCase();
}
