import type { Element } from '@xmldom/xmldom';
import PptxGenJS from 'pptxgenjs';
import type { Chart } from '../common/chart-schema.ts';
import { formatTable } from '../common/paging.ts';
import { colors, fonts, getSeriesColors } from '../common/theme.ts';
import { copyPart, type PartRef, topFolder } from './copy-parts.ts';
import { OfficePackage } from './office-package.ts';
import { attribute, child, children, descendants, namespaces, remove } from './xml.ts';

export const emuPerPoint = 12_700;

/** Returns the arguments of the presentation library's `addChart`, in the look that all formats share. */
export function toChartArguments(
  { type, title, stacked, format, categories, series }: Chart,
  accent: string,
  fontSize: number,
): [PptxGenJS.CHART_NAME, PptxGenJS.OptsChartData[], PptxGenJS.IChartOpts] {
  const isRound = type === 'pie' || type === 'doughnut';
  const hasBars = type === 'bar' || type === 'column';
  const isWhole = series.every(({ values }) => values.every(Number.isInteger));
  const hasNegatives = series.some(({ values }) => values.some((value) => value < 0));
  const numberFormat = format ?? (isWhole ? '#,##0' : '#,##0.0#');
  const showsValues = hasBars && !stacked && categories.length * series.length <= 12;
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
    showValue: showsValues,
    showPercent: isRound,
    dataLabelColor: isRound ? colors.white : colors.text,
    dataLabelFontSize: fontSize,
    dataLabelFormatCode: isRound ? '0%' : numberFormat,
    catAxisLabelFontSize: fontSize,
    catAxisLabelColor: colors.muted,
    valAxisLabelFontSize: fontSize,
    valAxisLabelColor: colors.muted,
    valAxisLabelFormatCode: numberFormat,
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
 * library makes it. Returns the chart's part and the `a:graphic` that shows it.
 */
export async function addChartPart({ archive, part }: PartRef, chart: Chart, accent: string) {
  const deck = new PptxGenJS();
  deck.addSlide().addChart(...toChartArguments(chart, accent, 10));
  const source = await toPackage(deck);
  const [original] = source.related('ppt/slides/slide1.xml', 'chart');
  const chartPart = copyPart({ archive: source, part: original! }, archive, topFolder(part));
  const id = archive.relate(part, 'chart', chartPart);
  const graphic = `<a:graphic><a:graphicData uri="${namespaces.c}"><c:chart r:id="${id}"/></a:graphicData></a:graphic>`;
  return { chartPart, graphic };
}

/** Writes a presentation, and repairs where the library departs from the schema. */
export async function toPackage(deck: PptxGenJS): Promise<OfficePackage> {
  const archive = new OfficePackage((await deck.write({ outputType: 'nodebuffer' })) as Buffer);
  for (const slide of archive.related('ppt/presentation.xml', 'slide')) {
    for (const chart of archive.related(slide, 'chart')) repairChart(archive.xml(chart));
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
