import type { Element } from '@xmldom/xmldom';
import * as z from 'zod';
import { chartLook } from '../common/chart-schema.ts';
import { InputError } from '../common/input-error.ts';
import { fitInto, readPicture, type Size } from '../common/picture.ts';
import { addChartPart, emuPerPoint, thinOutLabels } from '../ooxml/charts.ts';
import type { PartRef } from '../ooxml/copy-parts.ts';
import { listRelationshipIds } from '../ooxml/office-package.ts';
import {
  append,
  attribute,
  build,
  child,
  children,
  descendants,
  escapeXml,
  namespaces,
  nextId,
  remove,
} from '../ooxml/xml.ts';
import {
  type Area,
  columnLetters,
  maxRow,
  parseArea,
  quoteSheetName,
  sequence,
} from './address.ts';
import { tokenize } from './formulas/tokens.ts';
import { type Scalar, serialToDate } from './formulas/values.ts';
import type { Sheet } from './sheet.ts';
import type { Workbook } from './workbook.ts';

const drawingType = 'application/vnd.openxmlformats-officedocument.drawing+xml';
const boxPoints = { width: 460, height: 260 };

export const chartFields = {
  ...chartLook,
  /** One column of labels, without its header. */
  categories: z.string(),
  /** One column for each series. The cell above it names the series. */
  values: z.array(z.string()).min(1),
  at: z.string(),
};
export const pictureFields = { file: z.string(), at: z.string() };

/** A sheet with so many rows is still legible on one page. */
const maxRowsOnPage = 60;
const rowPoints = 15;
/** From this value on, decimals in a chart say nothing. */
const wholeFrom = 100;

/** Adds a chart that follows its cells, or replaces the one at the same cell. `refreshCharts` fills in the values. */
export async function addChart(
  workbook: Workbook,
  sheet: Sheet,
  { categories, values, at, ...look }: z.infer<z.ZodObject<typeof chartFields>>,
  accent: string,
): Promise<void> {
  const labels = resolveColumn(workbook, sheet, categories);
  const columns = values.map((range) => {
    const column = resolveColumn(workbook, sheet, range);
    assertSeries(range, column, labels.area);
    return column;
  });
  const rows = sequence(labels.area.top, labels.area.bottom);
  const cells = columns.map((column) =>
    rows.map((_, index) => column.sheet.find(column.area.top + index, column.area.left)),
  );
  const series = cells.map((column) => ({
    name: 'Series',
    values: column.map((cell) => (typeof cell?.value === 'number' ? cell.value : 0)),
  }));
  const code = cells[0]?.[0] && workbook.styles.codeOf(cells[0][0]);
  const format = look.format ?? (code === 'General' ? undefined : code);
  const drawing = ensureDrawing(workbook, sheet);
  removeChart(drawing, at);
  const chart = { ...look, format, series, categories: rows.map(String) };
  const { chartPart, graphic } = await addChartPart(drawing, chart, accent);
  const root = workbook.archive.xml(chartPart);
  // The chart reads this workbook instead of one embedded in it.
  remove(
    child(root, 'c:externalData'),
    ...workbook.archive.relationships(chartPart).map(({ element }) => element),
  );
  const label = labels.sheet.find(labels.area.top, labels.area.left);
  const dateFormat = label && workbook.styles.isDate(label) && workbook.styles.codeOf(label);
  if (dateFormat) {
    child(descendants(root, 'c:catAx')[0], 'c:numFmt')?.setAttribute('formatCode', dateFormat);
  }
  for (const [index, element] of descendants(root, 'c:ser').entries()) {
    const column = columns[index]!;
    const header = Math.max(column.area.top - 1, 1);
    link(child(element, 'c:tx')!, 'str', column.sheet, {
      ...column.area,
      top: header,
      bottom: header,
    });
    link(child(element, 'c:cat')!, dateFormat ? 'num' : 'str', labels.sheet, labels.area);
    for (const cache of descendants(child(element, 'c:cat'), 'c:numCache')) {
      append(cache, `<c:formatCode>${escapeXml(String(dateFormat))}</c:formatCode>`);
    }
    link(child(element, 'c:val')!, 'num', column.sheet, column.area);
  }
  anchor(
    drawing,
    at,
    boxPoints,
    (id) => `<xdr:graphicFrame macro="">
    <xdr:nvGraphicFramePr><xdr:cNvPr id="${id}" name="Chart ${id}"/><xdr:cNvGraphicFramePr/></xdr:nvGraphicFramePr>
    <xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm>${graphic}</xdr:graphicFrame>`,
  );
  const lastRow = parseArea(at).top + Math.ceil(boxPoints.height / rowPoints);
  fitOnPage(sheet, Math.max(lastRow, sheet.lastRow));
}

/** Lets a short sheet print on one page, which would otherwise end within a chart. The author's own settings stay. */
function fitOnPage(sheet: Sheet, lastRow: number): void {
  const isFitted = attribute(child(sheet.root, 'sheetPr', 'pageSetUpPr'), 'fitToPage') === '1';
  if (child(sheet.root, 'pageSetup') && !isFitted) return;
  const properties = sheet.ensureChild('sheetPr');
  if (!isFitted) {
    remove(child(properties, 'pageSetUpPr'));
    append(properties, '<pageSetUpPr fitToPage="1"/>');
  }
  const setup = sheet.ensureChild('pageSetup');
  setup.setAttribute('fitToHeight', lastRow <= maxRowsOnPage ? '1' : '0');
  if (!isFitted) setup.setAttribute('orientation', 'landscape');
}

export async function addPicture(
  workbook: Workbook,
  sheet: Sheet,
  { file, at }: { file: string; at: string },
): Promise<void> {
  const picture = await readPicture(file);
  const drawing = ensureDrawing(workbook, sheet);
  const type = picture.type === 'png' ? 'image/png' : 'image/jpeg';
  const part = workbook.archive.add(`xl/media/image.${picture.type}`, type, picture.data);
  const image = workbook.archive.relate(drawing.part, 'image', part);
  anchor(
    drawing,
    at,
    fitInto(picture, boxPoints, 0.75),
    (id) => `<xdr:pic>
    <xdr:nvPicPr><xdr:cNvPr id="${id}" name="Picture ${id}"/><xdr:cNvPicPr/></xdr:nvPicPr>
    <xdr:blipFill><a:blip r:embed="${image}"/><a:stretch><a:fillRect/></a:stretch></xdr:blipFill>
    <xdr:spPr><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></xdr:spPr></xdr:pic>`,
  );
}

/** Returns the root elements of the charts on a sheet. */
export function listCharts({ archive }: Workbook, sheet: Sheet): Element[] {
  return archive
    .related(sheet.part, 'drawing')
    .flatMap((drawing) => archive.related(drawing, 'chart'))
    .map((part) => archive.xml(part));
}

/** Updates the copies of changed cells that charts keep, because viewers draw from those. */
export function refreshCharts(workbook: Workbook): void {
  for (const sheet of workbook.sheets) {
    for (const root of listCharts(workbook, sheet)) refreshChart(workbook, root);
  }
}

function refreshChart(workbook: Workbook, root: Element): void {
  const references = descendants(root, 'c:numRef', 'c:strRef');
  const isNew = references.some((reference) => !descendants(reference, 'c:ptCount')[0]);
  for (const reference of references) {
    const [token, ...more] = tokenize(child(reference, 'c:f')?.textContent ?? '');
    const sheet = workbook.findSheet(token?.sheet ?? '');
    const cache = child(reference, 'c:numCache') ?? child(reference, 'c:strCache');
    if (!token?.area || more.length > 0 || !sheet || !cache) continue;
    const { top, left, bottom, right } = workbook.clip(parseArea(token.area), sheet);
    const cells = sequence(top, bottom).flatMap((row) =>
      sequence(left, right).map((column) => sheet.find(row, column)),
    );
    if (child(cache, 'c:ptCount') && !cells.some((cell) => cell?.isChanged)) continue;
    const isLabel = cache.localName === 'strCache';
    const values = cells.map((cell) =>
      isLabel && typeof cell?.value === 'number' && workbook.styles.isDate(cell)
        ? serialToDate(cell.value + workbook.dateOffset)
            .toISOString()
            .slice(0, 10)
        : cell?.value,
    );
    fillCache(cache, values, isLabel);
  }
  if (!isNew) return;
  const points = descendants(root, 'c:val').flatMap((values) => descendants(values, 'c:pt'));
  if (points.some((point) => Math.abs(Number(point.textContent)) >= wholeFrom)) {
    for (const format of descendants(root, 'c:numFmt')) {
      const code = attribute(format, 'formatCode') ?? '';
      format.setAttribute('formatCode', code.replaceAll(/(?<=[0#])\.[0#?]+/g, ''));
    }
  }
  thinOutLabels(root, boxPoints);
}

function fillCache(cache: Element, values: (Scalar | undefined)[], isLabel: boolean): void {
  remove(...children(cache).filter(({ localName }) => localName !== 'formatCode'));
  append(cache, `<c:ptCount val="${values.length}"/>`);
  for (const [index, value] of values.entries()) {
    if (typeof value !== 'number' && !(isLabel && typeof value === 'string')) continue;
    append(cache, `<c:pt idx="${index}"><c:v>${escapeXml(String(value))}</c:v></c:pt>`);
  }
}

function resolveColumn(
  workbook: Workbook,
  home: Sheet,
  range: string,
): { sheet: Sheet; area: Area } {
  const column = workbook.locate(range, home);
  const { left, right, bottom } = column.area;
  if (left !== right || bottom === maxRow)
    throw new InputError(`"${range}" is not a part of one column, such as B2:B9.`);
  return column;
}

/** Throws for ranges that would give a chart with an empty place or a wrong name. */
function assertSeries(
  range: string,
  { sheet, area }: ReturnType<typeof resolveColumn>,
  labels: Area,
): void {
  const valueAt = (row: number) => sheet.find(row, area.left)?.value ?? null;
  if (typeof valueAt(area.top) === 'string' && valueAt(area.top - 1) === null)
    throw new InputError(
      `"${range}" begins with the header of the column. Leave it out, and in the categories too.`,
    );
  if (area.bottom - area.top !== labels.bottom - labels.top)
    throw new InputError(`"${range}" and the categories must have the same number of cells.`);
}

function link(
  holder: Element,
  type: 'str' | 'num',
  sheet: Sheet,
  { left, top, bottom }: Area,
): void {
  const corners = [...new Set([top, bottom])].map((row) => `$${columnLetters(left)}$${row}`);
  const formula = escapeXml(`${quoteSheetName(sheet.name)}!${corners.join(':')}`);
  remove(...children(holder));
  append(holder, `<c:${type}Ref><c:f>${formula}</c:f><c:${type}Cache/></c:${type}Ref>`);
}

function ensureDrawing({ archive }: Workbook, sheet: Sheet): PartRef {
  const [existing] = archive.related(sheet.part, 'drawing');
  if (existing) return { archive, part: existing };
  const part = archive.add(
    'xl/drawings/drawing.xml',
    drawingType,
    `<xdr:wsDr xmlns:xdr="${namespaces.xdr}"/>`,
  );
  const id = archive.relate(sheet.part, 'drawing', part);
  sheet.root.replaceChild(
    build(sheet.root, `<drawing r:id="${id}"/>`),
    sheet.ensureChild('drawing'),
  );
  return { archive, part };
}

function removeChart({ archive, part }: PartRef, at: string): void {
  const { top, left } = parseArea(at);
  const isAt = (holder: Element): boolean =>
    child(holder, 'xdr:from', 'xdr:col')?.textContent === String(left - 1) &&
    child(holder, 'xdr:from', 'xdr:row')?.textContent === String(top - 1);
  const replaced = children(archive.xml(part)).filter(
    (holder) => isAt(holder) && descendants(holder, 'c:chart').length > 0,
  );
  remove(...replaced);
  archive.release(part, replaced.flatMap(listRelationshipIds));
}

function anchor(
  { archive, part }: PartRef,
  at: string,
  size: Size,
  writeShape: (id: number) => string,
): void {
  const root = archive.xml(part);
  const { top, left } = parseArea(at);
  append(
    root,
    `<xdr:oneCellAnchor><xdr:from>
      <xdr:col>${left - 1}</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>${top - 1}</xdr:row><xdr:rowOff>0</xdr:rowOff>
    </xdr:from><xdr:ext cx="${Math.round(size.width * emuPerPoint)}" cy="${Math.round(size.height * emuPerPoint)}"/>
    ${writeShape(nextId(descendants(root, 'xdr:cNvPr'), 'id'))}<xdr:clientData/></xdr:oneCellAnchor>`,
  );
}
