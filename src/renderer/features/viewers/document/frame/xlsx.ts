import {
  XlsxViewer,
  XlsxWorkbook,
  type Worksheet,
  type XlsxSelectionArea,
  type XlsxSelectionContext,
} from '@silurus/ooxml/xlsx';
import type { AnnotationTarget } from '#renderer/platform/annotations/reference.ts';
import { officeOptions, takeArchive } from './office.ts';
import { quoteLimit, type RenderedDocument, type RenderRequest } from './renderer.ts';

export async function renderXlsx(request: RenderRequest): Promise<RenderedDocument> {
  const { container, report, onError } = request;
  const options = officeOptions(request);
  const workbook = await XlsxWorkbook.load(takeArchive(request), {
    ...options,
    xlsxWorksheetLimits: { maxCells: 500_000 },
  });
  const inspect = async (index: number): Promise<void> => {
    const sheet = await workbook.getWorksheet(index);
    if (hasUncalculatedCells(sheet)) report({ type: 'notice', notice: 'uncalculated' });
  };
  await inspect(0);
  container.style.color = '#222';
  const viewer = XlsxViewer.fromWorkbook(container, workbook, {
    ...options,
    showZoomSlider: false,
    selectionColor: '#15695f',
    hiddenSheetMode: 'skip',
    onSheetChange: (index) => void inspect(index).catch(onError),
    onSelectionContextChange: (context) => report({ type: 'mark', target: toTarget(context) }),
  });
  const goToSheet = (name = ''): Promise<void> =>
    viewer.goToSheet(Math.max(0, viewer.sheetNames.indexOf(name)));
  await goToSheet(workbook.sheetNames.find((_name, index) => !workbook.isHidden(index)));
  return {
    initialZoom: 1,
    getScale: () => viewer.getScale(),
    setZoom: (zoom) => (zoom === 'fit' ? viewer.fitWidth() : viewer.setScale(zoom)),
    async reveal(target) {
      if (target.kind !== 'cells') return;
      await goToSheet(target.sheet);
      const [first] = /^[A-Z]+\d+/.exec(target.range) ?? [];
      if (first) await viewer.scrollToCell(first);
      viewer.setSelection(target.range);
    },
    savePosition: () => ({
      ...viewer.getViewportOffset(),
      sheet: viewer.sheetNames[viewer.sheetIndex],
    }),
    async restorePosition({ sheet, x, y }) {
      await goToSheet(sheet);
      await viewer.setViewportOffset({ x, y });
    },
    destroy() {
      viewer.destroy();
      workbook.destroy();
    },
  };
}

/** Some programs write formulas without their results. Such cells are drawn empty. */
function hasUncalculatedCells({ rows }: Worksheet): boolean {
  return rows.some(({ cells }) =>
    cells.some(({ formula, value }) => formula && value.type === 'empty'),
  );
}

function toTarget(context: XlsxSelectionContext | null): AnnotationTarget | undefined {
  if (context?.kind !== 'range') return undefined;
  const range = toRange(context.selection.areas[context.selection.activeAreaIndex]);
  const texts = context.cells.map(({ displayText, formula }) =>
    formula && context.cells.length === 1 ? `${displayText} (=${formula})` : displayText,
  );
  const quote = texts.filter(Boolean).join(' | ').slice(0, quoteLimit);
  return range && quote ? { kind: 'cells', sheet: context.sheetName, range, quote } : undefined;
}

function toRange(area: XlsxSelectionArea | undefined): string | undefined {
  if (area?.kind === 'rows') return `${area.firstRow}:${area.lastRow}`;
  if (area?.kind === 'columns')
    return `${toLetters(area.firstColumn)}:${toLetters(area.lastColumn)}`;
  if (area?.kind !== 'cells') return undefined;
  const corners = [`${toLetters(area.left)}${area.top}`, `${toLetters(area.right)}${area.bottom}`];
  return [...new Set(corners)].join(':');
}

/** Returns the name of a one-based column: A to Z, then AA. */
function toLetters(column: number): string {
  if (column === 0) return '';
  return toLetters(Math.floor((column - 1) / 26)) + String.fromCodePoint(65 + ((column - 1) % 26));
}
