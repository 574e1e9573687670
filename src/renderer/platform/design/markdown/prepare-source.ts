const codeSpan = String.raw`(?<code>(?<!${'`'})(?<ticks>${'`'}+)(?!${'`'})[\s\S]*?(?<!${'`'})\k<ticks>(?!${'`'}))`;
const displayMath = String.raw`\\\[(?<display>[\s\S]+?)\\\]`;
const inlineMath = String.raw`\\\((?<inline>[\s\S]+?)\\\)`;
/** A formula hugs its dollars and no digit follows it; what is left are amounts of money. */
const dollarMath = String.raw`(?<formula>\$\$[\s\S]+?\$\$|(?<![\\\w])\$(?![\s$])(?:\\.|[^$\n\\])*(?<!\s)\$(?![\w$]))`;
const tokens = new RegExp(
  [codeSpan, displayMath, inlineMath, dollarMath, String.raw`(?<money>(?<!\\)\$)`].join('|'),
  'g',
);
const strong = new RegExp(String.raw`${codeSpan}|\*\*(?<strong>[^*\n]+?)\*\*`, 'g');

/** Quotes and lists within each other. More of them mean nothing, and take the parser minutes. */
const deepNesting = /^[ \t]*(?:(?:>|(?:[-*+]|\d{1,9}[.)])(?=[ \t]))[ \t]*){100}/gm;

/** Stands where a blank would be needed for Markdown's rules and must not be seen. `mendTree` removes it. */
export const invisibleBlank = '\uFEFF';

/**
 * Rewrites what models write and Markdown does not know: the other ways to mark formulas, amounts of money
 * that look like formulas, and bold text without blanks around it, as Chinese and Japanese have it.
 */
export function prepareSource(source: string): string {
  return source
    .replaceAll(deepNesting, `$&${invisibleBlank}`)
    .replaceAll(tokens, (whole, ...rest) => {
      const found = rest.at(-1) as Partial<Record<string, string>>;
      if (found.display) return `$$${found.display}$$`;
      if (found.inline) return `$${found.inline.trim()}$`;
      return found.money ? String.raw`\$` : whole;
    })
    .replaceAll(strong, (whole, ...rest) => {
      const { strong: text = '' } = rest.at(-1) as Partial<Record<string, string>>;
      const before = /^[\p{P}\p{S}]/u.test(text) ? invisibleBlank : '';
      const after = /[\p{P}\p{S}]$/u.test(text) ? invisibleBlank : '';
      return before + whole + after;
    });
}

/** Whether there is a formula in a text that `prepareSource` made. */
export function hasMath(prepared: string): boolean {
  return /(?<!\\)\$/.test(prepared);
}

/**
 * Closes what the end of a growing text has opened, and leaves out what cannot be told yet, so that nothing
 * changes its shape when the next piece comes.
 */
export function closeUnfinished(source: string): string {
  // Could become a list, a rule or a fence, or turn the line above into a heading.
  let text = source.replace(/(^|\n)[ \t]*(?:[-=*+_#>|`~$!<]+|\d+[.)]?)[ \t]*$/, '$1');
  if (count(text, /`/g) % 2 === 1) return `${text}\``;
  text = text
    // The head of a table that has no second line yet.
    .replace(/(?<!\|[^\n]*)(^|\n)\|[^\n]*(?:\n[|:\s-]*)?$/, '$1')
    // Images and links whose address is not complete.
    .replace(/!\[[^\]\n]*(?:\](?:\([^)\n]*)?)?$/, '')
    .replace(/\[([^\]\n]*)(?:\](?:\([^)\n]*)?)?$/, '$1')
    // Formulas.
    .replace(/(?:\\\[(?![\s\S]*\\\])|\\\((?![\s\S]*\\\)))[\s\S]*$/, '');
  if (count(text, /\$\$/g) % 2 === 1) text = text.slice(0, text.lastIndexOf('$$'));
  for (const mark of ['**', '~~']) {
    const parts = text.split(mark);
    if (parts.length % 2 === 1) continue;
    const unfinished = (parts.pop() ?? '').replace(/[*~]$/, '').trimEnd();
    text = parts.join(mark) + (unfinished && mark + unfinished + mark);
  }
  return text;
}

function count(text: string, pattern: RegExp): number {
  return Array.from(text.matchAll(pattern)).length;
}
