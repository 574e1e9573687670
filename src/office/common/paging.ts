import { InputError } from './input-error.ts';

/** Stays below the length at which the agent's shell cuts output. */
export const maxCharacters = 24_000;

/**
 * Parses a list such as "1,3-5,8-" into numbers from 1 to `count`. Without a list, returns all of them. A range that is
 * only looked at may reach beyond the end.
 */
export function parseNumberList(
  list: string | undefined,
  count: number,
  { isForReading = false } = {},
): number[] {
  if (list === undefined) return Array.from({ length: count }, (_, index) => index + 1);
  return list.split(',').flatMap((entry) => {
    const [, from, dash, to] = /^(\d+)(?:(-)(\d+)?)?$/.exec(entry.trim()) ?? [];
    const first = Number(from);
    const end = dash ? Number(to ?? count) : first;
    const last = isForReading && dash ? Math.min(end, count) : end;
    if (!(first >= 1 && first <= last && last <= count)) {
      throw new InputError(`"${entry}" is not within 1-${count}. Write a list like 1,3-5,8-.`);
    }
    return Array.from({ length: last - first + 1 }, (_, index) => first + index);
  });
}

/** Joins the texts of numbered items until the output is full, and then says how to continue. */
export async function printNumbered(
  numbers: number[],
  option: string,
  describe: (number: number) => string | Promise<string>,
  limit = maxCharacters,
): Promise<string> {
  let output = '';
  for (const number of numbers) {
    const text = await describe(number);
    if (output && output.length + text.length > limit) {
      return `${output}(More follows. Continue with --${option} ${number}-${numbers.at(-1)})`;
    }
    if (text) output += `${text}\n`;
  }
  return output.trimEnd();
}

/** Formats rows as the lines of a Markdown table. */
export function formatTable(rows: string[][]): string {
  const escape = (cell: string) => cell.replaceAll('|', '\\|').replaceAll('\n', '<br>');
  return rows.map((cells) => `| ${cells.map(escape).join(' | ')} |`).join('\n');
}
