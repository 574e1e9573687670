import { type Color, type PDFFont, type PDFPage, PDFString, rgb } from '@cantoo/pdf-lib';
import type { Span } from '../common/markdown.ts';
import { colors } from '../common/theme.ts';
import type { FontSet } from './fonts.ts';

/** A piece of a line in one font. */
interface Piece extends Span {
  font: PDFFont;
  width: number;
}

export interface Line {
  pieces: Piece[];
  width: number;
  size: number;
}

const eastAsian = String.raw`\u2E80-\uD7FF\uF900-\uFAFF\uFF00-\uFFEF\u{20000}-\u{3FFFF}`;
/** Matches the units between which a line may break. Chinese punctuation stays with its character. */
const unitPattern = new RegExp(
  String.raw`\n| +|[（《「【“]*[${eastAsian}][，。、；：？！）》」】”]*|[^ \n${eastAsian}]+`,
  'gu',
);

export function toColor(hex: string): Color {
  const channel = (offset: number) => Number.parseInt(hex.slice(offset, offset + 2), 16) / 255;
  return rgb(channel(0), channel(2), channel(4));
}

/** Breaks text into lines that are at most `maxWidth` points wide. */
export async function breakLines(
  fonts: FontSet,
  spans: Span[],
  size: number,
  maxWidth: number,
): Promise<Line[]> {
  const lines: Line[] = [];
  const startLine = () => lines.push({ pieces: [], width: 0, size });
  const add = async (text: string, span: Span): Promise<void> => {
    const font = await fonts.find(text, span);
    const width = measure(font, text, size);
    const characters = Array.from(text);
    if (width > maxWidth && characters.length > 1) {
      for (const character of characters) await add(character, span);
      return;
    }
    if (lines.at(-1)!.width + width > maxWidth && text.trim()) startLine();
    const line = lines.at(-1)!;
    line.pieces.push({ ...span, text, font, width });
    line.width += width;
  };
  startLine();
  for (const span of spans) {
    for (const [unit] of span.text
      .replaceAll('\t', '    ')
      .replaceAll('\r', '')
      .matchAll(unitPattern)) {
      if (unit === '\n') startLine();
      else await add(unit, span);
    }
  }
  return lines;
}

/** Adds up single characters, because the library measures with kerning but draws without it. */
function measure(font: PDFFont, text: string, size: number): number {
  return Array.from(text).reduce(
    (sum, character) => sum + font.widthOfTextAtSize(character, size),
    0,
  );
}

/** Draws a line whose baseline begins at the given point. */
export function drawLine(
  page: PDFPage,
  { pieces, size }: Line,
  left: number,
  y: number,
  color: string,
): void {
  let x = left;
  for (const { text, font, width, link, strike } of joinPieces(pieces)) {
    const ink = toColor(link ? colors.link : color);
    page.drawText(text, { x, y, font, size, color: ink });
    const middle = y + size * 0.3;
    if (strike)
      page.drawLine({
        start: { x, y: middle },
        end: { x: x + width, y: middle },
        thickness: 0.6,
        color: ink,
      });
    if (link) addLink(page, link, [x, y - 2, x + width, y + size]);
    x += width;
  }
}

function joinPieces(pieces: Piece[]): Piece[] {
  const joined: Piece[] = [];
  for (const piece of pieces) {
    const last = joined.at(-1);
    if (last?.font === piece.font && last.link === piece.link && last.strike === piece.strike) {
      last.text += piece.text;
      last.width += piece.width;
    } else joined.push({ ...piece });
  }
  return joined;
}

function addLink(page: PDFPage, address: string, rectangle: number[]): void {
  const { context } = page.doc;
  // The library writes the string without escaping it.
  const uri = PDFString.of(
    address.replace(/[^!-~]+/g, encodeURIComponent).replace(/[()\\]/g, '\\$&'),
  );
  const link = {
    Type: 'Annot',
    Subtype: 'Link',
    Rect: rectangle,
    Border: [0, 0, 0],
    A: { S: 'URI', URI: uri },
  };
  page.node.addAnnot(context.register(context.obj(link)));
}
