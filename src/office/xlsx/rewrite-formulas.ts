import type { Element } from '@xmldom/xmldom';
import { attribute, descendants } from '../ooxml/xml.ts';
import { quoteSheetName } from './address.ts';
import { listCharts } from './drawings.ts';
import { tokenize } from './formulas/tokens.ts';
import type { Workbook } from './workbook.ts';

const formulaElements = ['f', 'formula', 'formula1', 'formula2', 'xm:f'];

/** Rewrites the formulas of cells, rules, names and charts. `home` is the sheet that a formula need not name. */
export function rewriteFormulas(
  workbook: Workbook,
  rewrite: (formula: string, home?: string) => string,
): void {
  const update = (element: Element, home?: string) => {
    const formula = rewrite(element.textContent ?? '', home);
    if (formula !== element.textContent) element.textContent = formula;
  };
  for (const element of workbook.listNames()) update(element);
  for (const sheet of workbook.sheets) {
    const affected = sheet
      .listCells()
      .filter(({ formula }) => formula && rewrite(formula, sheet.name) !== formula);
    if (affected.length > 0) sheet.makeExplicit();
    for (const cell of affected) cell.isChanged = true;
    for (const element of descendants(sheet.root, ...formulaElements)) update(element, sheet.name);
    for (const chart of listCharts(workbook, sheet)) {
      for (const element of descendants(chart, 'c:f')) update(element);
    }
    if (affected.length > 0) workbook.reload(sheet);
  }
}

/** Gives a sheet another name, also where formulas, charts, links and pivot tables use it. */
export function renameSheet(
  workbook: Workbook,
  sheetName: string | undefined,
  wanted: string,
): void {
  const { name: before } = workbook.getSheet(sheetName);
  const pivotSources = workbook.listPivotSources(before);
  const after = workbook.renameSheet(before, wanted);
  const change = (name: string) => (name.toLowerCase() === before.toLowerCase() ? after : name);
  const rewrite = (formula: string) =>
    tokenize(formula)
      .map(({ text, sheet, area }) => {
        // "Jan:Mar" stands for several sheets.
        const renamed = sheet?.split(':').map(change).join(':');
        return !renamed || renamed === sheet ? text : `${quoteSheetName(renamed)}!${area}`;
      })
      .join('');
  rewriteFormulas(workbook, rewrite);
  for (const source of pivotSources) source.setAttribute('sheet', after);
  for (const { root } of workbook.sheets) {
    for (const link of descendants(root, 'hyperlink')) {
      const place = attribute(link, 'location');
      if (place) link.setAttribute('location', rewrite(place));
    }
  }
}
