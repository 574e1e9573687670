import type { Element } from '@xmldom/xmldom';
import { attribute } from '../ooxml/xml.ts';

/** The boxes, ticks and arrows that forms and automatic corrections use, by font and code. */
const symbols: Readonly<Record<string, string>> = {
  'Wingdings 6F': '☐',
  'Wingdings A8': '☐',
  'Wingdings FB': '✗',
  'Wingdings FC': '✓',
  'Wingdings FD': '☒',
  'Wingdings FE': '☑',
  'Wingdings DF': '←',
  'Wingdings E0': '→',
  'Wingdings 2 4F': '✗',
  'Wingdings 2 50': '✓',
  'Wingdings 2 52': '☑',
  'Wingdings 2 53': '☒',
  'Wingdings 2 A3': '☐',
};

/** Returns a character from a symbol font as text. Others are named by their code, such as "(Symbol B3)". */
export function describeSymbol(element: Element): string {
  const code = attribute(element, 'w:char')?.toUpperCase() ?? '';
  // Symbol fonts have their characters from F000 on.
  if (!code.startsWith('F0')) return String.fromCharCode(Number.parseInt(code, 16) || 0x20);
  const name = `${attribute(element, 'w:font')} ${code.slice(2)}`;
  return symbols[name] ?? `(${name})`;
}
