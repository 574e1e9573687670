import { invisibleBlank, limitNesting } from '#shared/messages/markdown-limits.ts';

const codeSpan = String.raw`(?<code>(?<!${'`'})(?<ticks>${'`'}+)(?!${'`'})[\s\S]*?(?<!${'`'})\k<ticks>(?!${'`'}))`;
/** What may stand before a block in its line: the marks of quotes and of a list item. */
export const blockStart = String.raw`^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)?`;
export const startsBlock = new RegExp(`${blockStart}$`);
/** An escaped sign begins no formula. The rest of the text would otherwise be read once for each. */
const displayMath = String.raw`(?<!\\)\\\[(?!\s*\\\])(?<display>(?:[^\\]|\\[^[\]])+)\\\]`;
const inlineMath = String.raw`(?<!\\)\\\((?<inline>(?:[^\\]|\\[^()])+)\\\)`;
const formulaLines = String.raw`(?:\\[\s\S]|(?!\$\$)[^\\])+`;
/** If it has several lines, either end begins a line. Other pairs of dollar signs are price levels, as of restaurants. */
const dollarDisplay = String.raw`(?<![\\$])\$\$(?!\s*[$)])(?<dollarDisplay>(?:\\.|(?!\$\$)[^\\\n])+|(?<=${blockStart}\$\$)${formulaLines}|${formulaLines}(?<=\n[ \t>]*))\$\$(?!\$)`;
/**
 * A formula has no space inside its dollar signs and no digit after them. Other dollar signs are currency, as in
 * "revenue ($), cost ($)", "$/kg" and "$5 (in US$)".
 */
const dollarInline = String.raw`(?<![\\\w])\$(?![\s$/.,;:)"，。、；：）”])(?<dollarInline>(?:\\.|[^$\n\\])*)(?<![\s(]|\b(?:US|HK|NT|NZ|AU))\$(?![\w$])`;
/** In a path such as "C:\\desk", the writer has already escaped the backslashes. */
const windowsPath = String.raw`(?<path>(?<![\w\\])(?:[A-Za-z]:|\\\\[\w.-]+)\\(?!\\)[^\s${'`'}|]*)`;
const money = String.raw`(?<money>(?<!\\)\$)`;
const tokens = new RegExp(
  [codeSpan, displayMath, inlineMath, dollarDisplay, dollarInline, windowsPath, money].join('|'),
  'gm',
);
/** Matches code with a pipe, which Markdown would take for the end of a table's cell. */
const codeWithPipe = /^`(?! )[^|\n]*\|.*(?<! )`$/;
/** Matches the address of a link to a file whose name has spaces, which Markdown allows only in angle brackets. */
const spacedAddress = new RegExp(
  String.raw`${codeSpan}|\]\((?<address>(?![\w+.-]{2,}://)(?:[^\s()<>"]|\([^()<>"\n]*\))(?:[^()<>"\n]|\([^()<>"\n]*\))*\.\w{1,8})\)`,
  'g',
);
const strong = new RegExp(
  String.raw`${codeSpan}|(?<marks>\*{2,3})(?<strong>[^*\n]+?)\k<marks>`,
  'g',
);

/** Matches Chinese and Japanese characters, and their punctuation. */
export const cjk = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]`;
const wideMark = String.raw`\u3000-\u303f\uff00-\uffef‘’“”`;
/** Matches an address that Chinese or Japanese text follows without a space. The address of a link is skipped. */
const addressBeforeWords = new RegExp(
  String.raw`${codeSpan}|\]\((?:[^()\s]|\([^()\s]*\))*\)|(?<!<|\]: *)(?<address>(?:https?://|www\.)(?:[\w.:\-]*\w(?=${cjk})(?!${cjk}+\.)|[^\s<>${wideMark}]+(?=[${wideMark}])))`,
  'gu',
);

/** Rare variants of "$" and "\" stand in for those that are no markup. Unlike "\$", they also work in code and URLs. */
const literalDollar = '\uFE69';
const literalBackslash = '\uFE68';

/**
 * Normalises what models write but Markdown misreads: other formula delimiters, currency amounts that look like
 * formulas, links to files whose names have spaces, pipes in a table's code, and bold text and addresses without
 * surrounding spaces, as in Chinese and Japanese. `restoreText` removes the stand-ins from the parsed texts.
 */
export function prepareSource(source: string): string {
  return limitNesting(source)
    .replaceAll(spacedAddress, (whole, ...rest) => {
      const { address = '' } = rest.at(-1) as Partial<Record<string, string>>;
      return address.includes(' ') ? `](<${address}>)` : whole;
    })
    .replaceAll(tokens, (whole, ...rest) => {
      const found = rest.at(-1) as Partial<Record<string, string>>;
      const [offset, text] = rest.slice(-3) as [number, string];
      const display = found.display ?? found.dollarDisplay;
      if (display) return displayFormula(display, ...aroundInLine(text, offset, whole));
      const inline = found.inline ?? found.dollarInline;
      if (inline) return `$${inline.trim().replaceAll('$', literalDollar)}$`;
      if (found.code && codeWithPipe.test(whole)) {
        const [before, after] = aroundInLine(text, offset, whole);
        const isCell = /^\s*\|/.test(before) && /\|\s*$/.test(after);
        return isCell ? whole.replaceAll(/(?<!\\)\|/g, String.raw`\|`) : whole;
      }
      const literal = found.path ?? found.money;
      return literal?.replaceAll('$', literalDollar).replaceAll('\\', literalBackslash) ?? whole;
    })
    .replaceAll(strong, (whole, ...rest) => {
      const { strong: text = '' } = rest.at(-1) as Partial<Record<string, string>>;
      const before = /^[\p{P}\p{S}]/u.test(text) ? invisibleBlank : '';
      // An address would take in the asterisks and the words after it.
      const after = /[\p{P}\p{S}]$|(?<!\S)(?=\S+$)\S*(?:\/\/|www\.)\S/u.test(text)
        ? invisibleBlank
        : '';
      return before + whole + after;
    })
    .replaceAll(addressBeforeWords, (whole, ...rest) => {
      const { address } = rest.at(-1) as Partial<Record<string, string>>;
      return address ? address + invisibleBlank : whole;
    });
}

const codeBlock = String.raw`^[ \t>]*(?<fence>${'`'}{3,}|~{3,})[\s\S]*?(?:^[ \t>]*\k<fence>|$(?![\s\S]))`;
const formulaMark = new RegExp(String.raw`${codeBlock}|\$|\\(?=[([])`, 'gm');

/** Returns Markdown in which nothing is a formula. An office document has the signs themselves. */
export function withoutFormulas(markdown: string): string {
  return markdown.replaceAll(formulaMark, (found) => {
    if (found === '$') return literalDollar;
    return found === '\\' ? literalBackslash : found;
  });
}

/** Returns what stands before and after a match in the lines where it begins and ends. */
function aroundInLine(text: string, start: number, match: string): [string, string] {
  const end = start + match.length;
  const lineEnd = text.indexOf('\n', end);
  return [
    text.slice(text.lastIndexOf('\n', start - 1) + 1, start),
    text.slice(end, lineEnd === -1 ? undefined : lineEnd),
  ];
}

/**
 * Writes a formula in one line, because Markdown could read its other lines as a list or a heading. If nothing else
 * stands on its lines, the delimiters get their own, which makes it a block.
 */
function displayFormula(formula: string, before: string, after: string): string {
  const uncommented = formula.replaceAll(
    /%(?<=(?<!\\)(?:\\\\)*%).*(\n?)/g,
    (comment, end: string) => end || comment,
  );
  const lineBreak = before.includes('>') ? /\n[\s>]*/g : /\n\s*/g;
  const line = uncommented.replaceAll(lineBreak, ' ').trim().replaceAll('$', literalDollar);
  if (after.trim() || !startsBlock.test(before)) return `$$${line}$$`;
  return ['$$', line, '$$'].join(`\n${toIndent(before)}`);
}

/** Returns what continues a block on the next line: the marks of quotes, and spaces for those of a list item. */
export function toIndent(before: string): string {
  return before.replaceAll(/[^\s>]/g, ' ');
}

/** Undoes the stand-ins of `prepareSource` in a text or URL of the parsed tree. */
export function restoreText(text: string): string {
  return text
    .replaceAll(invisibleBlank, '')
    .replaceAll(literalDollar, '$')
    .replaceAll(literalBackslash, '\\');
}

/** Returns whether the output of `prepareSource` contains a formula. */
export function hasMath(prepared: string): boolean {
  return /(?<!\\)\$/.test(prepared);
}
