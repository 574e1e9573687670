import { BlockSplitter } from '#renderer/platform/design/markdown/split-blocks.ts';

/** About two screens. */
const pieceLength = 3000;

/**
 * Cuts a long text between its blocks, so that each piece can be a row of its own. What follows never
 * changes a piece once another comes after it.
 */
export class TextSplitter {
  readonly #splitter = new BlockSplitter();

  split(text: string): string[] {
    if (text.length <= pieceLength) return [text];
    const pieces: string[] = [];
    let start = 0;
    // The last two blocks may still grow together.
    for (const { end } of this.#splitter.split(text).slice(0, -2)) {
      if (end - start < pieceLength) continue;
      pieces.push(text.slice(start, end));
      start = end;
    }
    return [...pieces, text.slice(start)];
  }
}
