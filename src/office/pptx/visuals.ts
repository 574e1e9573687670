import type PptxGenJS from 'pptxgenjs';
import {
  getColumnWidths,
  plainText,
  refusePictures,
  type TableBlock,
  type VisualBlock,
} from '../common/markdown.ts';
import { fitInto } from '../common/picture.ts';
import { colors, estimateWidth } from '../common/theme.ts';
import { pointsPerInch, toChartArguments } from '../ooxml/charts.ts';
import { stripControls } from '../ooxml/xml.ts';
import type { Box } from './masters.ts';

const maxStretch = 1.5;

/** Estimates the height of a text in inches. */
export function estimateHeight(text: string, fontSize: number, width: number): number {
  const charactersPerLine = (width * pointsPerInch) / (fontSize * 0.52);
  const lines = text
    .split('\n')
    .map((line) => Math.ceil(estimateWidth(line) / charactersPerLine) || 1);
  return (lines.reduce((a, b) => a + b) * fontSize * 1.2) / pointsPerInch;
}

/** Adds a table, picture or chart. Returns false if it is likely to overflow its box. */
export function addVisual(
  slide: PptxGenJS.Slide,
  visual: VisualBlock,
  box: Box,
  accent: string,
): boolean {
  if (visual.type === 'table') return addTable(slide, visual, box, accent);
  if (visual.type === 'chart') {
    const [type, data, options] = toChartArguments(visual.chart, accent, 14);
    slide.addChart(type, data, { ...options, ...box });
    return true;
  }
  const { picture, caption } = visual;
  const { width: w, height: h } = fitInto(picture, { width: box.w, height: box.h });
  const data = `image/${picture.type === 'png' ? 'png' : 'jpeg'};base64,${picture.data.toString('base64')}`;
  slide.addImage({
    data,
    altText: caption,
    x: box.x + (box.w - w) / 2,
    y: box.y + (box.h - h) / 2,
    w,
    h,
  });
  return true;
}

function addTable(slide: PptxGenJS.Slide, table: TableBlock, box: Box, accent: string): boolean {
  refusePictures(table);
  const colW = getColumnWidths(table, box.w);
  const measure = (size: number) =>
    table.rows.map(
      (cells) =>
        size / 70 +
        Math.max(
          ...cells.map((spans, column) =>
            estimateHeight(plainText(spans), size, colW[column]! - 0.2),
          ),
        ),
    );
  const fitting = [22, 20, 18, 16, 14, 12].find(
    (size) => measure(size).reduce((a, b) => a + b) <= box.h,
  );
  const fontSize = fitting ?? 12;
  const none = { type: 'none' } as const;
  const rule = { pt: 0.75, color: colors.rule };
  const rows = table.rows.map((cells, row) => {
    const isHeader = table.hasHeader && row === 0;
    return cells.map((spans, column): PptxGenJS.TableCell => ({
      text: stripControls(plainText(spans)),
      options: {
        align: table.align[column],
        valign: 'middle',
        bold: isHeader || spans.some(({ bold }) => bold),
        color: isHeader ? colors.white : colors.text,
        fill: isHeader ? { color: accent } : undefined,
        border: [rule, none, rule, none],
      },
    }));
  });
  const heights = measure(fontSize);
  const total = heights.reduce((a, b) => a + b);
  // A short table would leave most of the slide empty.
  const stretch = Math.min(maxStretch, Math.max(1, (box.h * 0.8) / total));
  const rowH = heights.map((height) => height * stretch);
  slide.addTable(rows, { ...box, h: rowH.reduce((a, b) => a + b), colW, rowH, fontSize });
  return fitting !== undefined;
}
