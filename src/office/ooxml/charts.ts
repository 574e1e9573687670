import type { Element } from '@xmldom/xmldom';
import { format as formatNumber } from 'numfmt';
import PptxGenJS from 'pptxgenjs';
import type { Chart } from '../common/chart-schema.ts';
import { formatTable } from '../common/paging.ts';
import type { Size } from '../common/picture.ts';
import { colors, fonts, getSeriesColors } from '../common/theme.ts';
import { copyPart, type PartRef, topFolder } from './copy-parts.ts';
import { OfficePackage } from './office-package.ts';
import {
  attribute,
  build,
  child,
  children,
  clone,
  descendants,
  is,
  namespaces,
  remove,
} from './xml.ts';

export const emuPerPoint = 12_700;
export const pointsPerInch = 72;
/** With more numbers than this, a chart is hard to read, even if they all have room. */
const maxLabels = 12;
/** From this difference between the lowest and the highest value on, an axis counts in whole steps. */
const wholeTicksFrom = 10;
const fontOptions = ['dataLabel', 'catAxisLabel', 'valAxisLabel', 'legend'].map(
  (part) => `${part}FontFace`,
);

/** Returns the arguments of the presentation library's `addChart`, in the look that all formats share. */
export function toChartArguments(
  { type, title, stacked, labels, format, categories, series }: Chart,
  accent: string,
  fontSize: number,
): [PptxGenJS.CHART_NAME, PptxGenJS.OptsChartData[], PptxGenJS.IChartOpts] {
  const isRound = type === 'pie' || type === 'doughnut';
  const hasBars = type === 'bar' || type === 'column';
  const isWhole = series.every(({ values }) => values.every(Number.isInteger));
  const numbers = series.flatMap(({ values }) => values);
  const hasNegatives = numbers.some((value) => value < 0);
  const [least, most] = [Math.min, Math.max].map((pick) =>
    numbers.reduce((a, b) => pick(a, b), hasBars ? 0 : numbers[0]!),
  );
  const range = most! - least!;
  const numberFormat = format ?? (isWhole ? '#,##0' : '#,##0.0#');
  const options: PptxGenJS.IChartOpts = {
    altText: title,
    title,
    showTitle: Boolean(title),
    titleFontFace: fonts.latin,
    titleFontSize: fontSize + 2,
    titleColor: colors.text,
    chartColors: getSeriesColors(accent).slice(0, isRound ? undefined : series.length),
    chartArea: { fill: { color: colors.white }, roundedCorners: false },
    barDir: type === 'bar' ? 'bar' : 'col',
    barGrouping: stacked ? 'stacked' : undefined,
    barGapWidthPct: 60,
    showLegend: isRound || series.length > 1,
    legendPos: isRound ? 'r' : 'b',
    legendFontSize: fontSize,
    showValue: !isRound && (labels ?? (hasBars && !stacked)),
    showPercent: isRound && labels !== false,
    ...Object.fromEntries(fontOptions.map((name) => [name, fonts.latin])),
    dataLabelColor: isRound ? colors.white : colors.text,
    dataLabelFontSize: fontSize,
    dataLabelFormatCode: isRound ? '0%' : numberFormat,
    catAxisLabelFontSize: fontSize,
    catAxisLabelColor: colors.muted,
    // Beside the axis, they would stand on the bars of negative values.
    catAxisLabelPos: 'low',
    valAxisLabelFontSize: fontSize,
    valAxisLabelColor: colors.muted,
    // The numbers on the axis are round, unless they lie close together.
    valAxisLabelFormatCode: format ?? (range >= wholeTicksFrom ? '#,##0' : numberFormat),
    // Office programs cut off the axis when the values are close, which exaggerates the difference between bars.
    valAxisMinVal: hasBars && !hasNegatives ? 0 : undefined,
    valAxisLineShow: false,
    valGridLine: { color: colors.rule, size: 0.5 },
    valAxisLabelPos: type === 'bar' ? 'high' : 'nextTo',
    holeSize: 55,
    // Horizontal bars would otherwise list the categories from the bottom up. The library's type lacks the value.
    ...(type === 'bar' && { catAxisOrientation: 'maxMin' as 'minMax' }),
  };
  const data = series.map(({ name, values }) => ({ name, values, labels: categories }));
  return [type === 'column' ? 'bar' : type, data, options];
}

/**
 * Adds a chart to a document or workbook. Charts have the same XML in all three formats, so the presentation
 * library makes it. Without a size, in points, all labels stay. Returns the chart's part and the `a:graphic` that shows it.
 */
export async function addChartPart(
  { archive, part }: PartRef,
  chart: Chart,
  accent: string,
  size?: Size,
) {
  const deck = new PptxGenJS();
  const [type, data, options] = toChartArguments(chart, accent, 10);
  const box = size && { w: size.width / pointsPerInch, h: size.height / pointsPerInch };
  deck.addSlide().addChart(type, data, { ...options, ...box });
  const source = await toPackage(deck, size !== undefined);
  const [original] = source.related('ppt/slides/slide1.xml', 'chart');
  const chartPart = copyPart({ archive: source, part: original! }, archive, topFolder(part));
  const id = archive.relate(part, 'chart', chartPart);
  const graphic = `<a:graphic><a:graphicData uri="${namespaces.c}"><c:chart r:id="${id}"/></a:graphicData></a:graphic>`;
  return { chartPart, graphic };
}

/** Writes a presentation, and repairs where the library departs from the schema. */
export async function toPackage(deck: PptxGenJS, thinsLabels = true): Promise<OfficePackage> {
  const archive = new OfficePackage((await deck.write({ outputType: 'nodebuffer' })) as Buffer);
  for (const slide of archive.related('ppt/presentation.xml', 'slide')) {
    for (const frame of descendants(archive.xml(slide), 'p:graphicFrame')) {
      const [reference] = descendants(frame, 'c:chart');
      const chart = reference && archive.targetOf(slide, reference);
      if (!chart) continue;
      repairChart(archive.xml(chart));
      if (!thinsLabels) continue;
      const size = child(frame, 'p:xfrm', 'a:ext');
      const [width, height] = ['cx', 'cy'].map(
        (name) => Number(attribute(size, name)) / emuPerPoint,
      );
      thinOutLabels(archive.xml(chart), { width: width!, height: height! });
    }
    for (const paragraph of descendants(archive.xml(slide), 'a:p')) {
      remove(...children(paragraph, 'a:pPr').slice(1));
    }
    for (const [index, shape] of descendants(archive.xml(slide), 'p:cNvPr').entries()) {
      shape.setAttribute('id', String(index + 1));
    }
  }
  archive.removeOrphans();
  return archive;
}

function repairChart(root: Element): void {
  const axes = descendants(root, 'c:catAx', 'c:valAx');
  const ids = axes.map((axis) => attribute(child(axis, 'c:axId'), 'val'));
  remove(...descendants(root, 'c:axId').filter((each) => !ids.includes(attribute(each, 'val'))));
}

/**
 * Removes the labels of bars if they would run into each other. Of a single series, the highest bar keeps its own. The
 * size is in points.
 */
export function thinOutLabels(root: Element, { width, height }: Size): void {
  const [bars] = descendants(root, 'c:barChart');
  const series = children(bars, 'c:ser').filter(
    (each) => attribute(child(each, 'c:dLbls', 'c:showVal'), 'val') === '1',
  );
  const values = series.map((each) =>
    descendants(child(each, 'c:val'), 'c:pt').map((point) => Number(point.textContent)),
  );
  if (!bars || values.flat().length === 0 || haveRoom(bars, values, { width, height })) return;
  const highest = values.flat().reduce((a, b) => Math.max(a, b));
  const top = values.findIndex((each) => each.includes(highest));
  child(bars, 'c:dLbls', 'c:showVal')?.setAttribute('val', '0');
  for (const [index, each] of series.entries()) {
    const labels = child(each, 'c:dLbls')!;
    if (index === top && values.length === 1) {
      const label = build(
        labels,
        `<c:dLbl><c:idx val="${values[index]!.indexOf(highest)}"/></c:dLbl>`,
      );
      const own = children(labels).filter((setting) => !is(setting, 'c:showLeaderLines'));
      for (const setting of own) label.appendChild(clone(setting));
      labels.insertBefore(label, labels.firstChild);
    }
    child(labels, 'c:showVal')!.setAttribute('val', '0');
  }
}

/** Returns whether the numbers beside the bars fit next to each other. */
function haveRoom(bars: Element, values: number[][], { width, height }: Size): boolean {
  const numbers = values.flat();
  if (numbers.length > maxLabels) return false;
  const settings = child(children(bars, 'c:ser')[0], 'c:dLbls');
  const fontSize = Number(attribute(descendants(settings, 'a:defRPr')[0], 'sz')) / 100;
  const format = attribute(child(settings, 'c:numFmt'), 'formatCode') ?? 'General';
  const widths = numbers.map((value) => {
    const label = formatNumber(format, value, { throws: false });
    // Points and commas are half as wide as digits.
    return (label.length - (label.match(/[.,]/g)?.length ?? 0) / 2) * fontSize * 0.52;
  });
  const isUpright = attribute(child(bars, 'c:barDir'), 'val') === 'col';
  const needed = isUpright ? Math.max(...widths) + fontSize * 0.3 : fontSize * 1.1;
  // The rest is taken by the axis, the title and the legend. A gap of 60% follows the bars of each category.
  const perCategory = (isUpright ? width * 0.88 : height * 0.7) / values[0]!.length;
  return needed <= (values.length === 1 ? perCategory : perCategory / (values.length + 0.6));
}

/** Returns a chart's title and its data as a table. */
export function describeChart(root: Element): string {
  const values = (element?: Element) => descendants(element, 'c:v').map((v) => v.textContent ?? '');
  const title = descendants(child(root, 'c:chart', 'c:title'), 'a:t').map((t) => t.textContent);
  const series = descendants(root, 'c:ser');
  const rows = series.map((each) => [
    values(child(each, 'c:tx')).join(' '),
    ...values(child(each, 'c:val') ?? child(each, 'c:yVal')),
  ]);
  const header = ['', ...values(child(series[0], 'c:cat') ?? child(series[0], 'c:xVal'))];
  return `(chart: ${title.join('')})\n${formatTable([header, ...rows])}`;
}
