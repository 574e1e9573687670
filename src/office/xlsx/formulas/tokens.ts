import { InputError } from '../../common/input-error.ts';
import { columnLetters, columnNumber, maxColumn, maxRow, unquoteSheetName } from '../address.ts';

const cell = String.raw`\$?[A-Za-z]{1,3}\$?[1-9]\d*`;
const area = String.raw`${cell}(?::${cell})?|\$?[A-Za-z]{1,3}:\$?[A-Za-z]{1,3}|\$?\d+:\$?\d+`;
/** "Jan:Mar" stands for these sheets and all between them. */
const sheet = String.raw`'(?:[^']|'')+'|(?:\[\d+\])?[\p{L}\p{N}_.]+(?::[\p{L}\p{N}_.]+)?`;
const patterns = {
  text: '"(?:[^"]|"")*"',
  reference: String.raw`(?:(?<sheet>${sheet})!)?(?<area>${area})(?![\p{L}\p{N}_.(\[!])`,
  error: String.raw`#(?:N/A|[A-Z/0]+[!?])`,
  number: String.raw`(?:\d+\.?\d*|\.\d+)(?:[eE][-+]?\d+)?`,
  call: String.raw`[A-Za-z_][\w.]*\(`,
  name: String.raw`[\p{L}_\\][\p{L}\p{N}_.]*`,
  tableColumn: String.raw`\[(?:[^\[\]]|\[[^\]]*\])*\]`,
  symbol: '<>|<=|>=|[^]',
};
const kinds = Object.keys(patterns) as (keyof typeof patterns)[];
const tokenPattern = new RegExp(
  kinds.map((kind) => `(?<${kind}>${patterns[kind]})`).join('|'),
  'gu',
);

/** Files store the functions that were added after 2007 with a prefix. Without it they give #NAME?. */
const newerFunctions = new Set(
  `ACOT ACOTH ARABIC BASE BETA.DIST BETA.INV BINOM.DIST BINOM.INV BITAND BITLSHIFT BITOR BITRSHIFT BITXOR
  CEILING.MATH CEILING.PRECISE CHISQ.DIST CHISQ.DIST.RT CHISQ.INV CHISQ.INV.RT CHISQ.TEST CHOOSECOLS CHOOSEROWS
  COMBINA CONCAT CONFIDENCE.NORM CONFIDENCE.T COT COTH COVARIANCE.P COVARIANCE.S CSC CSCH DAYS DECIMAL DROP
  EXPAND EXPON.DIST F.DIST F.DIST.RT F.INV F.INV.RT F.TEST FLOOR.MATH FLOOR.PRECISE FORECAST.LINEAR FORMULATEXT
  GAMMA GAMMA.DIST GAMMA.INV GAUSS HSTACK HYPGEOM.DIST IFNA IFS ISFORMULA ISOWEEKNUM LOGNORM.DIST LOGNORM.INV
  MAXIFS MINIFS MODE.MULT MODE.SNGL NEGBINOM.DIST NORM.DIST NORM.INV NORM.S.DIST NORM.S.INV NUMBERVALUE PDURATION
  PERCENTILE.EXC PERCENTILE.INC PERCENTRANK.EXC PERCENTRANK.INC PERMUTATIONA PHI POISSON.DIST QUARTILE.EXC
  QUARTILE.INC RANDARRAY RANK.AVG RANK.EQ RRI SEC SECH SEQUENCE SHEET SHEETS SKEW.P SORTBY STDEV.P STDEV.S SWITCH
  T.DIST T.DIST.2T T.DIST.RT T.INV T.INV.2T T.TEST TAKE TEXTAFTER TEXTBEFORE TEXTJOIN TEXTSPLIT TOCOL TOROW
  UNICHAR UNICODE UNIQUE VAR.P VAR.S VSTACK WEIBULL.DIST XLOOKUP XMATCH XOR Z.TEST`.split(/\s+/),
);

const maxFormulaLength = 16_384;

export interface Token {
  kind: keyof typeof patterns;
  text: string;
  sheet?: string;
  area?: string;
}

/** Rows or columns from `at` on move on by `count`. A negative count deletes those that begin at `at`. */
export interface Shift {
  axis: 'row' | 'column';
  at: number;
  count: number;
}

/** Splits a formula without losing a character. Throws for one that is much longer than Excel allows. */
export function tokenize(formula: string): Token[] {
  if (formula.length > maxFormulaLength)
    throw new InputError('A formula has more than 16,384 characters. Excel allows half as many.');
  return Array.from(formula.matchAll(tokenPattern), ({ 0: text, groups = {} }) => ({
    kind: kinds.find((kind) => groups[kind] !== undefined)!,
    text,
    sheet: groups.sheet && unquoteSheetName(groups.sheet),
    area: groups.area,
  }));
}

/** Returns the formula as a file stores it. */
export function addFunctionPrefixes(formula: string): string {
  const spell = ({ kind, text }: Token) => {
    if (kind !== 'call' || text.startsWith('_')) return text;
    const name = text.slice(0, -1).toUpperCase();
    if (name === 'SORT' || name === 'FILTER') return `_xlfn._xlws.${name}(`;
    return `${newerFunctions.has(name) ? '_xlfn.' : ''}${name}(`;
  };
  return tokenize(formula).map(spell).join('');
}

export function removeFunctionPrefixes(formula: string): string {
  return formula.replace(/_xl(?:fn|ws)\./g, '');
}

/** Rewrites each reference. One for which `change` returns undefined becomes #REF!. */
export function mapReferences(
  formula: string,
  change: (area: string, sheet?: string) => string | undefined,
): string {
  const rewrite = ({ text, area, sheet: sheetName }: Token) => {
    if (!area) return text;
    const changed = change(area, sheetName);
    return changed ? text.slice(0, -area.length) + changed : '#REF!';
  };
  return tokenize(formula).map(rewrite).join('');
}

/** Returns the formula as it reads after being copied by some rows and columns. */
export function moveFormula(formula: string, rows: number, columns: number): string {
  return mapReferences(formula, (text) =>
    text.replace(/\$?(?:[A-Za-z]+|\d+)/g, (part) => {
      if (part.startsWith('$')) return part;
      return /\d/.test(part)
        ? String(Number(part) + rows)
        : columnLetters(columnNumber(part) + columns);
    }),
  );
}

/** Returns where an area lies after rows or columns were inserted or deleted, or undefined if all of it was deleted. */
export function shiftArea(text: string, { axis, at, count }: Shift): string | undefined {
  const [part, read, write, limit] =
    axis === 'row'
      ? ([/\d+/g, Number, String, maxRow] as const)
      : ([/[a-z]+/gi, columnNumber, columnLetters, maxColumn] as const);
  const numbers = text.match(part)?.map((each) => read(each));
  if (!numbers) return text;
  const [first, last] = [Math.min(...numbers), Math.max(...numbers)];
  const start = first < at ? first : Math.max(first + count, at);
  const end = last < at ? last : Math.min(Math.max(last + count, at - 1), limit);
  if (end < start) return undefined;
  const shifted = [start, end];
  return text.replace(part, () => write(shifted.shift()!));
}
