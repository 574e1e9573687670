import { BlockSplitter } from '#renderer/platform/design/markdown/split-blocks.ts';

/** About two screens. */
const pieceLength = 3000;

export interface TextPiece {
  text: string;
  /** It begins with the next item of a list. */
  continuesList: boolean;
}

/**
 * Cuts a long text between its blocks, so that each piece can be a row of its own. What follows never
 * changes a piece once another comes after it.
 */
export class TextSplitter {
  readonly #splitter = new BlockSplitter();

  split(text: string): TextPiece[] {
    if (text.length <= pieceLength) return [{ text, continuesList: false }];
    const pieces: TextPiece[] = [];
    let start = 0;
    let continuesList = false;
    const blocks = this.#splitter.split(text);
    // The last two blocks may still grow together.
    for (const [index, { end }] of blocks.slice(0, -2).entries()) {
      if (end - start < pieceLength) continue;
      pieces.push({ text: text.slice(start, end), continuesList });
      start = end;
      const next = blocks[index + 1];
      continuesList = next?.kind === 'prose' && next.continuesList === true;
    }
    return [...pieces, { text: text.slice(start), continuesList }];
  }
}
