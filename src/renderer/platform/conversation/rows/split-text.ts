import { BlockSplitter } from '#renderer/platform/design/markdown/split-blocks.ts';

/** The minimum length of a piece in characters, about two screens. */
const pieceLength = 3000;

export interface TextPiece {
  text: string;
  /** True if the piece starts in the middle of a list. */
  continuesList: boolean;
}

/** Splits a long text between Markdown blocks, one piece per row. Appending text only changes the last piece. */
export class TextSplitter {
  readonly #splitter = new BlockSplitter();

  split(text: string): TextPiece[] {
    if (text.length <= pieceLength) return [{ text, continuesList: false }];
    const pieces: TextPiece[] = [];
    let start = 0;
    let continuesList = false;
    const blocks = this.#splitter.split(text);
    // The last two blocks may still merge as more text arrives.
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
