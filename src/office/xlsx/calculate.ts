import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import { colors } from '../common/theme.ts';
import { OfficePackage } from '../ooxml/office-package.ts';
import { createWorkbook, workbookSchema } from './create.ts';
import { readCsv } from './csv.ts';
import { interpret } from './entry.ts';
import { Calculator } from './formulas/calculator.ts';
import { type Scalar, toText } from './formulas/values.ts';
import { Sheet } from './sheet.ts';
import { Workbook } from './workbook.ts';

/** Returns the result of each line's formula. The workbook stays as it is. */
export function calculateFormulas(workbook: Workbook, lines: string, sheetName?: string): string {
  const calculator = new Calculator(workbook);
  calculator.run();
  const home = sheetName === undefined ? workbook.sheets[0]! : workbook.getSheet(sheetName);
  const calculate = (line: string): string => {
    try {
      const content = interpret(`=${line.replace(/^=/, '')}`);
      if (!('formula' in content)) return '(no formula)';
      const { values, problem } = calculator.evaluate(home, content.formula);
      const result = values.map((row) => row.map(describe).join(',')).join('\n');
      return problem ? `${result} (${problem})` : result;
    } catch (error) {
      return `(cannot be calculated here: ${errorMessage(error)})`;
    }
  };
  const formulas = lines.split('\n').filter((line) => line.trim());
  const results = formulas.map((line) => `${line.trim()} → ${calculate(line.trim())}`);
  const isAmbiguous = sheetName === undefined && workbook.sheets.length > 1;
  const note = `(Cells without the name of a sheet are those of "${home.name}")`;
  return [...(isAmbiguous ? [note] : []), ...results].join('\n');
}

/** Does the same for the table of a CSV file, as a sheet with the file's name, and adds what is odd about it. */
export async function calculateCsvFormulas(file: string, lines: string): Promise<string> {
  const { rows, notes } = await readCsv(file);
  const plan = workbookSchema.parse({ sheets: [{ name: 'CSV', rows: [[null]] }] });
  const { content } = await createWorkbook(plan.sheets, colors.accent);
  const workbook = new Workbook(new OfficePackage(Buffer.from(content)));
  // Laying out a long table would take minutes, so its cells exist only here.
  const { part, root } = workbook.sheets[0]!;
  const table = rows.map((row, index) => ({
    element: root,
    number: String(index + 1),
    cells: row.map((entry) => {
      const cell = interpret(entry);
      return {
        element: root,
        value: 'value' in cell ? cell.value : null,
        address: undefined,
        formula: undefined,
        formulaGroup: undefined,
      };
    }),
  }));
  workbook.sheets[0] = new Sheet(path.parse(file).name, part, root, table);
  return [...notes, calculateFormulas(workbook, lines)].join('\n');
}

function describe(value: Scalar): string {
  if (value instanceof Error) return value.message;
  // Sums of decimals differ from the exact result in the last digits.
  return toText(typeof value === 'number' ? Number(value.toPrecision(13)) : value);
}
