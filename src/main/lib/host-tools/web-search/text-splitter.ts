const TARGET_SIZE = 500;
/** Paragraphs, lines, sentences, clauses and words. */
const SEPARATORS = [/\n{2,}/g, /\n/g, /[.!?]\s+|[。！？]/g, /[,;]\s+|[，；]/g, /\s+/g];

/** A span of a text that must not be cut. `end` is exclusive. */
interface ProtectedRange {
  start: number;
  end: number;
}

/** Splits a text into pieces of about the target size, at the coarsest separators that allow it. */
export function splitRecursively(text: string, separatorIndex = 0): string[] {
  const separator = SEPARATORS[separatorIndex];
  if (text.length <= TARGET_SIZE || !separator) return [text];
  const groups: string[] = [];
  let group = '';
  for (const piece of cutAfter(text, separator)) {
    if (group !== '' && group.length + piece.length > TARGET_SIZE) {
      groups.push(group);
      group = '';
    }
    if (piece.length >= TARGET_SIZE) groups.push(...splitRecursively(piece, separatorIndex + 1));
    else group += piece;
  }
  return group === '' ? groups : [...groups, group];
}

function cutAfter(text: string, separator: RegExp): string[] {
  const ends = Array.from(text.matchAll(separator), (match) => match.index + match[0].length);
  return [0, ...ends].map((start, index) => text.slice(start, ends[index])).filter(Boolean);
}

/** Returns the URLs, fenced code blocks and inline code spans of a text, by their start. They may overlap. */
export function protectedRanges(text: string): ProtectedRange[] {
  const urls = Array.from(text.matchAll(/\b(?:https?:\/\/|www\.)[^\s<>"`]+/gi), toRange);
  return [...urls, ...findFences(text), ...findCodeSpans(text)].sort((a, b) => a.start - b.start);
}

function findFences(text: string): ProtectedRange[] {
  const ranges: ProtectedRange[] = [];
  let open: { start: number; run: string } | undefined;
  for (const match of text.matchAll(/^[ \t]{0,3}(`{3,}|~{3,})(.*)$/gm)) {
    const [, run = '', rest = ''] = match;
    if (!open) open = { start: match.index, run };
    else if (run.startsWith(open.run) && rest.trim() === '') {
      ranges.push({ start: open.start, end: toRange(match).end });
      open = undefined;
    }
  }
  return open ? [...ranges, { start: open.start, end: text.length }] : ranges;
}

function findCodeSpans(text: string): ProtectedRange[] {
  return Array.from(text.matchAll(/(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)/gs), toRange);
}

function toRange(match: RegExpExecArray): ProtectedRange {
  return { start: match.index, end: match.index + match[0].length };
}

/** Shortens a text at a natural break, and never inside a URL or code. */
export function shortenAtBreak(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  const start = text.slice(0, maxLength * 2);
  const ranges = protectedRanges(start);
  let offset = 0;
  let cut = 0;
  for (const piece of splitRecursively(start)) {
    offset += piece.length;
    if (offset > maxLength) break;
    if (!ranges.some((range) => range.start < offset && offset < range.end)) cut = offset;
  }
  return `${text.slice(0, cut || maxLength).trimEnd()} […]`;
}
