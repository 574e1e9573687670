import { decodeString } from 'micromark-util-decode-string';
import { normalizeIdentifier } from 'micromark-util-normalize-identifier';

/**
 * An image, video or source that a text embeds. Replacing the text from `start` to `end` by `prefix`, the new address and
 * `suffix` makes it embed another file.
 */
export interface EmbeddedAsset {
  start: number;
  end: number;
  url: string;
  /** Set only for an image whose address stands elsewhere in the text. */
  prefix?: string;
  suffix?: string;
}

interface LinkDestination {
  start: number;
  end: number;
  /** Where the text goes on. */
  next: number;
  url: string;
  invalid?: true;
}

interface SyntaxIndex {
  /** Holds 1 for each character of a comment or of code. */
  hidden: Uint8Array;
  /** The positions of the opening brackets, with those of their closing ones. */
  brackets: Map<number, number>;
}

type Definitions = Map<string, { url: string; title: string }>;

const title = String.raw`"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|\((?:\\.|[^()\\\n])*\)`;
const definitionTitle = new RegExp(`[ \\t]+(?:${title})`, 'y');
/** The rest of an image after its address. */
const imageEnd = new RegExp(`\\s*(?:(?:${title})\\s*)?\\)`, 'y');
const definitionStart = /(?<![^\n]) {0,3}\[(?<label>[^[\]\n]+)\]:/g;
const hiddenStart = /<!--|(?<![^\n]) {0,3}(?<fence>`{3,}|~{3,})[^\n]*|(?<code>`+)/g;
const assetStart = /!\[|<(?<tag>img|video|source)\b/gi;
const attribute =
  /\s+(?<name>[^\s=<>/]+)(?:\s*=\s*(?:"(?<double>[^"<>]*)"|'(?<single>[^'<>]*)'|(?<bare>[^\s"'<>][^\s<>]*)))?/dy;
const tagEnd = /\s*\/?>/y;

/** Parses the destination of a link by the rules of CommonMark. */
export function destination(text: string, offset: number): LinkDestination {
  let position = offset;
  while (/[ \t\r\n]/.test(text.charAt(position))) position += 1;
  const isBracketed = text[position] === '<';
  if (isBracketed) position += 1;
  const start = position;
  let depth = 0;
  for (; position < text.length; position += 1) {
    const character = text[position]!;
    if (character === '\\' && position + 1 < text.length) position += 1;
    else if (isBracketed) {
      if (/[<>\n]/.test(character)) break;
    } else if (/[\s<>]/.test(character) || (character === ')' && depth === 0)) break;
    else if (character === '(') depth += 1;
    else if (character === ')') depth -= 1;
  }
  const range = { start, end: position };
  const isValid = isBracketed ? text[position] === '>' : position > start && depth === 0;
  if (!isValid) return { ...range, next: position, url: '', invalid: true };
  const url = decodeString(text.slice(start, position));
  return { ...range, next: isBracketed ? position + 1 : position, url };
}

/** Finds comments, code and pairs of brackets. */
export function syntaxIndex(text: string): SyntaxIndex {
  const hidden = new Uint8Array(text.length);
  const codeEnds = findCodeEnds(text);
  hiddenStart.lastIndex = 0;
  for (let found = hiddenStart.exec(text); found; found = hiddenStart.exec(text)) {
    const { fence, code } = found.groups ?? {};
    const next = hiddenStart.lastIndex;
    let end: number | undefined;
    if (fence) end = findFenceEnd(text, fence, next);
    else if (code) end = codeEnds.get(found.index);
    else end = text.indexOf('-->', next) + 3;
    if (end === undefined) continue;
    // Without an end, the rest of the text is hidden.
    if (end < next) end = text.length;
    hidden.fill(1, found.index, end);
    hiddenStart.lastIndex = end;
  }

  const brackets = new Map<number, number>();
  const open: number[] = [];
  for (let position = 0; position < text.length; position += 1) {
    if (hidden[position]) continue;
    const character = text[position];
    if (character === '\\') position += 1;
    else if (character === '[') open.push(position);
    else if (character === ']') {
      const start = open.pop();
      if (start !== undefined) brackets.set(start, position);
    }
  }
  return { hidden, brackets };
}

/** Returns the end of each code span by its start: the next run of as many backticks closes it. */
function findCodeEnds(text: string): Map<number, number> {
  const ends = new Map<number, number>();
  const lastByLength = new Map<number, number>();
  for (const { index, 0: run } of text.matchAll(/`+/g)) {
    const start = lastByLength.get(run.length);
    if (start !== undefined) ends.set(start, index + run.length);
    lastByLength.set(run.length, index);
  }
  return ends;
}

/** Returns the end of the line that closes the fence, or the end of the text. */
function findFenceEnd(text: string, fence: string, offset: number): number {
  const closing = new RegExp(`\\n {0,3}${fence[0]}{${fence.length},}[ \\t]*(?=\\r?\\n|$)`, 'g');
  closing.lastIndex = offset;
  return closing.test(text) ? closing.lastIndex : text.length;
}

/** Returns the images, videos and sources that a text embeds, in the order of the text. */
export function markdownEmbeddedAssets(text: string): EmbeddedAsset[] {
  const { hidden, brackets } = syntaxIndex(text);
  const definitions = findDefinitions(text, hidden);
  const out: EmbeddedAsset[] = [];
  assetStart.lastIndex = 0;
  for (let found = assetStart.exec(text); found; found = assetStart.exec(text)) {
    if (hidden[found.index] || isEscaped(text, found.index)) continue;
    const tag = found.groups?.tag;
    assetStart.lastIndex = tag
      ? scanHtmlAssets(text, assetStart.lastIndex, tag, out)
      : scanImageAsset(text, found.index, brackets, definitions, out);
  }
  return out;
}

function findDefinitions(text: string, hidden: Uint8Array): Definitions {
  const definitions: Definitions = new Map();
  for (const found of text.matchAll(definitionStart)) {
    if (hidden[found.index]) continue;
    const key = normalizeIdentifier(found.groups?.label ?? '');
    const { url, next, invalid } = destination(text, found.index + found[0].length);
    if (invalid || definitions.has(key)) continue;
    definitionTitle.lastIndex = next;
    definitions.set(key, { url, title: definitionTitle.exec(text)?.[0] ?? '' });
  }
  return definitions;
}

function isEscaped(text: string, offset: number): boolean {
  let start = offset;
  while (text[start - 1] === '\\') start -= 1;
  return (offset - start) % 2 === 1;
}

/** Adds the files of an HTML tag whose name ends at `offset`, and returns where to go on. */
export function scanHtmlAssets(
  text: string,
  offset: number,
  tagName: string,
  out: EmbeddedAsset[],
): number {
  const names = tagName.toLowerCase() === 'video' ? ['src', 'poster'] : ['src'];
  let position = offset;
  for (;;) {
    attribute.lastIndex = position;
    const found = attribute.exec(text);
    if (!found) break;
    position = attribute.lastIndex;
    const { double, single, bare } = found.indices?.groups ?? {};
    const range = double ?? single ?? bare;
    if (!range || !names.includes(found.groups?.name?.toLowerCase() ?? '')) continue;
    const [start, end] = range;
    out.push({ start, end, url: decodeString(text.slice(start, end)) });
  }
  tagEnd.lastIndex = position;
  return tagEnd.test(text) ? tagEnd.lastIndex : position;
}

/** Adds the image that begins at `offset`, if it is one, and returns where to go on. */
export function scanImageAsset(
  text: string,
  offset: number,
  brackets: SyntaxIndex['brackets'],
  definitions: Definitions,
  out: EmbeddedAsset[],
): number {
  const altEnd = brackets.get(offset + 1);
  if (altEnd === undefined) return offset + 2;
  if (text[altEnd + 1] === '(') {
    const { start, end, next, url, invalid } = destination(text, altEnd + 2);
    if (invalid) return next;
    imageEnd.lastIndex = next;
    if (!imageEnd.test(text)) return next;
    out.push({ start, end, url });
    return imageEnd.lastIndex;
  }
  const alt = text.slice(offset + 2, altEnd);
  const labelEnd = text[altEnd + 1] === '[' ? brackets.get(altEnd + 1) : undefined;
  const label = labelEnd === undefined ? alt : text.slice(altEnd + 2, labelEnd) || alt;
  const definition = definitions.get(normalizeIdentifier(label));
  if (!definition) return altEnd + 1;
  const end = (labelEnd ?? altEnd) + 1;
  const prefix = `${text.slice(offset, altEnd + 1)}(`;
  out.push({ start: offset, end, url: definition.url, prefix, suffix: `${definition.title})` });
  return end;
}
