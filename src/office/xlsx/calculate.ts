import { errorMessage } from '#shared/errors.ts';
import { InputError } from '../common/input-error.ts';
import { interpret } from './entry.ts';
import { Calculator } from './formulas/calculator.ts';
import { tokenize } from './formulas/tokens.ts';
import type { Scalar } from './formulas/values.ts';
import type { Workbook } from './workbook.ts';

/** Returns the result of each line's formula. The workbook stays as it is. */
export function calculateFormulas(workbook: Workbook, lines: string, sheetName?: string): string {
  const calculator = new Calculator(workbook);
  calculator.run();
  const isClear = sheetName !== undefined || workbook.sheets.length === 1;
  const home = isClear ? workbook.getSheet(sheetName) : workbook.sheets[0]!;
  const calculate = (line: string): string => {
    const content = interpret(`=${line.replace(/^=/, '')}`);
    if (!('formula' in content)) throw new InputError(`"${line}" is not a formula.`);
    const { formula } = content;
    const unclear = isClear
      ? undefined
      : tokenize(formula).find((each) => each.area && !each.sheet);
    if (unclear) {
      throw new InputError(
        `The workbook has several sheets. Write the one of ${unclear.text} before it, as in "${home.name}"!A1, or add --sheet NAME.`,
      );
    }
    try {
      const results = calculator.evaluate(home, formula);
      return results.map((row) => row.map(describe).join(',')).join('\n');
    } catch (error) {
      return `(cannot be calculated here: ${errorMessage(error)})`;
    }
  };
  const formulas = lines.split('\n').filter((line) => line.trim());
  return formulas.map((line) => `${line.trim()} → ${calculate(line.trim())}`).join('\n');
}

function describe(value: Scalar): string {
  return value instanceof Error ? value.message : String(value ?? '');
}
