import { errorMessage } from '#shared/errors.ts';
import { InputError } from '../common/input-error.ts';
import { interpret } from './entry.ts';
import { Calculator } from './formulas/calculator.ts';
import { type Scalar, toText } from './formulas/values.ts';
import type { Workbook } from './workbook.ts';

/** Returns the result of each line's formula. The workbook stays as it is. */
export function calculateFormulas(workbook: Workbook, lines: string, sheetName?: string): string {
  const calculator = new Calculator(workbook);
  calculator.run();
  const home = sheetName === undefined ? workbook.sheets[0]! : workbook.getSheet(sheetName);
  const calculate = (line: string): string => {
    const content = interpret(`=${line.replace(/^=/, '')}`);
    if (!('formula' in content)) throw new InputError(`"${line}" is not a formula.`);
    try {
      const values = calculator.evaluate(home, content.formula);
      return values.map((row) => row.map(describe).join(',')).join('\n');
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

function describe(value: Scalar): string {
  return value instanceof Error ? value.message : toText(value);
}
