import { InputError } from './input-error.ts';

/** The colours that all formats share, as RRGGBB. */
export const colors = {
  accent: '1F4E79',
  text: '222222',
  muted: '666666',
  rule: 'D0D5DB',
  shade: 'F3F5F8',
  white: 'FFFFFF',
  link: '0563C1',
};

export const fonts = { latin: 'Calibri', eastAsian: 'Microsoft YaHei', code: 'Consolas' };

/** Paper sizes in points. */
const papers = new Map<string, [number, number]>([
  ['a4', [595.3, 841.9]],
  ['letter', [612, 792]],
]);

export function parseAccent(color = colors.accent): string {
  const digits = /^#?([\da-f]{6})$/i.exec(color)?.[1];
  if (!digits) throw new InputError(`"${color}" is not a colour. Write it like ${colors.accent}.`);
  return digits.toUpperCase();
}

/** Returns the width and height of an upright page in points. */
export function parsePaper(name = 'a4'): [number, number] {
  const size = papers.get(name.toLowerCase());
  if (!size) throw new InputError('The paper is either a4 or letter.');
  return size;
}

export function getSeriesColors(accent: string): string[] {
  return [accent, 'E08E2B', '4C9F8B', '8FAFD0', 'B5524B', '7A6BA8', '8C8C8C', 'C9B458'];
}

export function hasChinese(text: string): boolean {
  return /\p{Script=Han}/u.test(text);
}

/** Returns the width of a text in average Latin characters. */
export function estimateWidth(text: string): number {
  return text.length + (text.match(/[\u2E80-\uD7FF\uFF00-\uFF60]/g)?.length ?? 0);
}

/** A table with more rows may continue on the next page. */
export const maxRowsTogether = 12;
