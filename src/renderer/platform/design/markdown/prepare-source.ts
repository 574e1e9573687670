const codeSpan = String.raw`(?<code>(?<!${'`'})(?<ticks>${'`'}+)(?!${'`'})[\s\S]*?(?<!${'`'})\k<ticks>(?!${'`'}))`;
const displayMath = String.raw`\\\[(?<display>[\s\S]+?)\\\]`;
const inlineMath = String.raw`\\\((?<inline>[\s\S]+?)\\\)`;
/** A formula has no space inside its dollar signs and no digit after them. Other dollar signs are currency. */
const dollarMath = String.raw`(?<formula>\$\$[\s\S]+?\$\$|(?<![\\\w])\$(?![\s$])(?:\\.|[^$\n\\])*(?<!\s)\$(?![\w$]))`;
/** In a path such as "C:\\desk", the writer has already escaped the backslashes. */
const windowsPath = String.raw`(?<path>(?<![\w\\])(?:[A-Za-z]:|\\\\[\w.-]+)\\(?!\\)[^\s${'`'}|]*)`;
const money = String.raw`(?<money>(?<!\\)\$)`;
const tokens = new RegExp(
  [codeSpan, displayMath, inlineMath, dollarMath, windowsPath, money].join('|'),
  'g',
);
/** Matches a dollar sign, and a backslash that Markdown would drop because of what follows. */
const lostInPath = /\$|\\(?=[!-/:-@[-`{-~]|$)/g;
/** Matches the address of a link to a file whose name has spaces, which Markdown allows only in angle brackets. */
const spacedAddress = new RegExp(
  String.raw`${codeSpan}|\]\((?<address>(?![\w+.-]{2,}://)(?:[^\s()<>"]|\([^()<>"\n]*\))(?:[^()<>"\n]|\([^()<>"\n]*\))*\.\w{1,8})\)`,
  'g',
);
const strong = new RegExp(String.raw`${codeSpan}|\*\*(?<strong>[^*\n]+?)\*\*`, 'g');

/** Matches excessive nesting of quotes and lists, which would take the parser minutes. */
const deepNesting = /^[ \t]*(?:(?:>|(?:[-*+]|\d{1,9}[.)])(?=[ \t]))[ \t]*){100}/gm;

/** An invisible stand-in for a space that Markdown's rules require. `mendTree` removes it. */
export const invisibleBlank = '\uFEFF';

/**
 * Normalises what models write but Markdown misreads: other formula delimiters, currency amounts that look like
 * formulas, links to files whose names have spaces, and bold text without surrounding spaces, as in Chinese and
 * Japanese.
 */
export function prepareSource(source: string): string {
  return source
    .replaceAll(deepNesting, `$&${invisibleBlank}`)
    .replaceAll(spacedAddress, (whole, ...rest) => {
      const { address = '' } = rest.at(-1) as Partial<Record<string, string>>;
      return address.includes(' ') ? `](<${address}>)` : whole;
    })
    .replaceAll(tokens, (whole, ...rest) => {
      const found = rest.at(-1) as Partial<Record<string, string>>;
      if (found.display) return `$$${found.display}$$`;
      if (found.inline) return `$${found.inline.trim()}$`;
      if (found.path) return found.path.replaceAll(lostInPath, String.raw`\$&`);
      return found.money ? String.raw`\$` : whole;
    })
    .replaceAll(strong, (whole, ...rest) => {
      const { strong: text = '' } = rest.at(-1) as Partial<Record<string, string>>;
      const before = /^[\p{P}\p{S}]/u.test(text) ? invisibleBlank : '';
      const after = /[\p{P}\p{S}]$/u.test(text) ? invisibleBlank : '';
      return before + whole + after;
    });
}

/** Returns whether the output of `prepareSource` contains a formula. */
export function hasMath(prepared: string): boolean {
  return /(?<!\\)\$/.test(prepared);
}

/**
 * Closes open markup at the end of a streaming text and drops ambiguous fragments, so that nothing reflows when
 * the next chunk arrives.
 */
export function closeUnfinished(source: string): string {
  // Drop a last line that could still become a list, rule or fence, or turn the line above into a heading.
  let text = source.replace(/(^|\n)[ \t]*(?:[-=*+_#>|`~$!<]+|\d+[.)]?)[ \t]*$/, '$1');
  if (count(text, /`/g) % 2 === 1) return `${text}\``;
  text = text
    // Drop a table header that has no delimiter row yet.
    .replace(/(?<!\|[^\n]*)(^|\n)\|[^\n]*(?:\n[|:\s-]*)?$/, '$1')
    // Drop images and links whose URL is incomplete.
    .replace(/!\[[^\]\n]*(?:\](?:\([^)\n]*)?)?$/, '')
    .replace(/\[([^\]\n]*)(?:\](?:\([^)\n]*)?)?$/, '$1')
    // Drop unfinished formulas.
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
