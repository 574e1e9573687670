import { blockStart, startsBlock, toIndent } from './prepare-source.ts';

/**
 * Closes open markup at the end of a streaming text and drops ambiguous fragments, so that nothing reflows when
 * the next chunk arrives.
 */
export function closeUnfinished(source: string): string {
  // Drop a last line that could still become a list, rule or fence, or turn the line above into a heading.
  let text = source.replace(/(^|\n)[ \t]*(?:[-=*+_#>|`~$!<]+|\d+[.)]?)[ \t]*$/, '$1');
  const fence = findClosingFence(text);
  if (fence) return `${text}${text.endsWith('\n') ? '' : '\n'}${fence}`;
  if (count(text, /`/g) % 2 === 1) return `${text}\``;
  text = dropUnfinishedFormula(text, String.raw`\[`, String.raw`\]`);
  text = dropUnfinishedFormula(text, String.raw`\(`, String.raw`\)`)
    // Drop a table header that has no delimiter row yet.
    .replace(/(^|(?<!\|[^\n]*)\n)\|[^\n]*(?:\n[|: \t-]*(?:\n\s*)?)?$/, '$1')
    // Drop images and links whose URL is incomplete.
    .replace(/!\[[^[\]\n]*(?:\](?:\((?:(?!\]\()[^)\n])*)?)?$/, '')
    .replace(/\[([^[\]\n]*)(?:\](?:\((?:(?!\]\()[^)\n])*)?)?$/, '$1');
  text = dropUnfinishedDisplay(text);
  for (const mark of ['**', '~~']) {
    const parts = text.split(mark);
    if (parts.length % 2 === 1) continue;
    const unfinished = (parts.pop() ?? '').replace(/[*~]$/, '').trimEnd();
    text = parts.join(mark) + (unfinished && mark + unfinished + mark);
  }
  return text;
}

function dropUnfinishedFormula(text: string, opening: string, closing: string): string {
  const start = text.indexOf(opening, text.lastIndexOf(closing) + 1);
  return start === -1 ? text : text.slice(0, start);
}

/** Drops a display formula that has only begun. In the middle of an earlier line, dollar signs are a price level. */
function dropUnfinishedDisplay(text: string): string {
  const marked = text.replaceAll(/\(\$+\)|\${3,}/g, (level) => '-'.repeat(level.length));
  const start = marked.lastIndexOf('$$');
  if (count(marked, /\$\$/g) % 2 === 0) return text;
  const before = text.slice(text.lastIndexOf('\n', start) + 1, start);
  const isFormula = startsBlock.test(before) || !text.includes('\n', start);
  return isFormula ? text.slice(0, start) : text;
}

const fenceLine = new RegExp(`(${blockStart})(\`{3,}|~{3,})([^\`\n]*)$`, 'gm');

/** Returns the line that closes the code block in which the text ends, which happens in lists. */
function findClosingFence(text: string): string | undefined {
  let open: { marks: string; before: string } | undefined;
  for (const [, before = '', marks = '', rest = ''] of text.matchAll(fenceLine)) {
    if (!open) open = { marks, before };
    else if (marks.startsWith(open.marks) && !rest.trim()) open = undefined;
  }
  return open && toIndent(open.before) + open.marks;
}

function count(text: string, pattern: RegExp): number {
  return Array.from(text.matchAll(pattern)).length;
}
