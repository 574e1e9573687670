/** A part of a Markdown text that can be rendered on its own. */
export type MarkdownBlock =
  | {
      kind: 'prose';
      source: string;
      end: number;
      /** True when this block continues the list of the previous block. */
      continuesList?: boolean;
    }
  | { kind: 'code'; language: string; code: string; isClosed: boolean; end: number };

/**
 * Splits a streaming text into blocks. Finished blocks keep their identity, so each new chunk re-renders only
 * the last blocks.
 */
export class BlockSplitter {
  #text = '';
  #blocks: readonly MarkdownBlock[] = [];

  split(text: string): readonly MarkdownBlock[] {
    if (text === this.#text) return this.#blocks;
    // Split the last two blocks again: the last one's first line may be incomplete, and it decides where the
    // previous one ends.
    const kept = text.startsWith(this.#text) ? this.#blocks.slice(0, -2) : [];
    const next = this.#blocks[kept.length];
    const isWithinList = kept.length > 0 && next?.kind === 'prose' && next.continuesList;
    const fresh = scanBlocks(text, kept.at(-1)?.end ?? 0, isWithinList);
    this.#text = text;
    this.#blocks = fresh.some(hasDefinition)
      ? [{ kind: 'prose', source: text, end: text.length }]
      : [...kept, ...fresh];
    return this.#blocks;
  }
}

/**
 * Matches a footnote, or the definition of a link to an address or a file. The lines of a dialogue, such as "[Ann]: Yes",
 * have neither.
 */
const definition =
  /^ {0,3}\[(?:\^[^\]\n]{1,999}\]:|[^\]\n]{1,999}\]:[ \t]*[^\s/#<]*(?:[/#<]|\.\w))/m;

/** Returns whether a block has definitions. They apply to the whole text, which then cannot be split. */
function hasDefinition(block: MarkdownBlock): boolean {
  return block.kind === 'prose' && definition.test(block.source);
}

/** Lists longer than this are split between items. */
const listLength = 1500;

const listItem = /^ {0,3}(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
const fenceStart = /^( {0,3})(`{3,}(?!`)|~{3,}(?!~))(?=[^`]*$)\s*([^\s`]*)/;
const mathFence = /^\s*(?:\$\$|\\\[)\s*$/;
const mathEnd = /(?:\$\$|\\\])\s*$/;

function scanBlocks(text: string, start: number, isWithinList = false): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = [];
  let position = start;
  let blockStart = start;
  let isList = false;
  let continuesList = isWithinList;
  let isMath = false;
  let isAfterBlank = false;

  const readLine = (): string => {
    const lineEnd = text.indexOf('\n', position);
    const end = lineEnd === -1 ? text.length : lineEnd;
    const line = text.slice(position, end);
    position = Math.min(end + 1, text.length);
    return line;
  };
  const endProse = (end: number): void => {
    const source = text.slice(blockStart, end);
    if (source.trim()) {
      blocks.push({ kind: 'prose', source, end, ...(continuesList && { continuesList }) });
    }
    blockStart = end;
    isList = false;
    continuesList = false;
  };

  while (position < text.length) {
    const lineStart = position;
    const line = readLine();
    if (isMath) {
      isMath = !mathEnd.test(line);
      continue;
    }
    if (!line.trim()) {
      isAfterBlank = true;
      continue;
    }
    const isItem = listItem.test(line);
    const isOfList = isList && (isItem || /^(?: {2}|\t)/.test(line));
    if (isAfterBlank && !isOfList) endProse(lineStart);
    isAfterBlank = false;

    const fence = isOfList ? null : fenceStart.exec(line);
    if (fence) {
      endProse(lineStart);
      blocks.push(readCode(fence));
      blockStart = position;
      continue;
    }
    if (isList && lineStart - blockStart > listLength && canBeginList(line)) {
      endProse(lineStart);
      continuesList = true;
    }
    // A list may also follow a line of text.
    isList ||= isItem;
    isMath = mathFence.test(line);
  }
  endProse(text.length);
  return blocks;

  function readCode([, indent = '', marker = '', language = '']: RegExpExecArray): MarkdownBlock {
    const codeStart = position;
    const fenceEnd = new RegExp(`^ {0,3}${marker[0]}{${marker.length},}\\s*$`);
    while (position < text.length) {
      const lineStart = position;
      if (!fenceEnd.test(readLine())) continue;
      const code = withoutIndent(text.slice(codeStart, Math.max(codeStart, lineStart - 1)), indent);
      return { kind: 'code', language, code, isClosed: true, end: position };
    }
    // The last line may be the start of the closing fence.
    const rest = text.slice(codeStart).replace(new RegExp(`(^|\\n) {0,3}${marker[0]}+$`), '');
    const code = withoutIndent(rest, indent);
    return { kind: 'code', language, code, isClosed: false, end: position };
  }
}

/**
 * Returns whether a list can be split at this line. It must be a top-level item, and a numbered one must tell
 * where the numbering continues.
 */
function canBeginList(line: string): boolean {
  return /^(?:[-*+]|(?!1[.)])\d{1,9}[.)])\s+\S/.test(line);
}

function withoutIndent(code: string, indent: string): string {
  return indent ? code.replaceAll(new RegExp(`^ {1,${indent.length}}`, 'gm'), '') : code;
}
