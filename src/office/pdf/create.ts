import { PDFDocument, type PDFImage, type PDFPage } from '@cantoo/pdf-lib';
import type { Output } from '../common/command-line.ts';
import { InputError } from '../common/input-error.ts';
import {
  type Block,
  getColumnWidths,
  isText,
  plainText,
  refusePictures,
  type Span,
  type TableBlock,
  type TextBlock,
} from '../common/markdown.ts';
import { fitInto, type Picture } from '../common/picture.ts';
import type { Alignment } from '../common/simplify-markdown.ts';
import { colors, maxRowsTogether } from '../common/theme.ts';
import { FontSet } from './fonts.ts';
import { breakLines, drawLine, type Line, toColor } from './typesetting.ts';

const margin = 64;
const bodySize = 10.5;
const headingSizes = [24, 15, 12.5];
const leading = 1.45;
const listIndent = 20;
const table = { size: 9.5, padding: 5 };
const tableLineHeight = table.size * leading;
/** The share of the free space that goes to the left of a line. */
const shares: Record<Alignment, number> = { left: 0, center: 0.5, right: 1 };

interface Layout {
  size: [number, number];
  accent: string;
  header?: string;
  fontFile?: string;
}

export async function createPdf(blocks: Block[], layout: Layout): Promise<Output> {
  const pdf = await PDFDocument.create();
  const title = blocks.find((block) => block.type === 'heading');
  if (title) pdf.setTitle(plainText(title.spans));
  const writer = new PageWriter(pdf, layout);
  for (const [index, block] of blocks.entries()) await writer.write(block, blocks[index + 1]);
  await writer.writeMargins();
  return { content: await pdf.save(), notes: [`${pdf.getPageCount()} pages`] };
}

export function embedPicture(pdf: PDFDocument, { type, data }: Picture): Promise<PDFImage> {
  // The library ignores the offset of a buffer that shares its memory.
  const bytes = new Uint8Array(data);
  return type === 'png' ? pdf.embedPng(bytes) : pdf.embedJpg(bytes);
}

const heightOf = (row: Line[][]): number =>
  Math.max(...row.map(({ length }) => length)) * tableLineHeight + 2 * table.padding;

/** Fills pages from top to bottom. All lengths are in points. */
class PageWriter {
  readonly #pdf: PDFDocument;
  readonly #layout: Layout;
  readonly #fonts: FontSet;
  readonly #width: number;
  readonly #top: number;
  #page: PDFPage;
  #y: number;

  constructor(pdf: PDFDocument, layout: Layout) {
    this.#pdf = pdf;
    this.#layout = layout;
    this.#fonts = new FontSet(pdf, layout.fontFile);
    this.#width = layout.size[0] - 2 * margin;
    this.#top = layout.size[1] - margin;
    this.#page = pdf.addPage(layout.size);
    this.#y = this.#top;
  }

  async write(block: Block, next?: Block): Promise<void> {
    if (block.type === 'heading') await this.#writeHeading(block, block.level, next);
    else if (isText(block)) await this.#writeText(block);
    else if (block.type === 'table') await this.#writeTable(block);
    else if (block.type === 'picture') await this.#writePicture(block.picture, block.caption);
    else if (block.type === 'break') this.#reserve(Infinity);
    else
      throw new InputError(
        'For a PDF with charts, create a Word document and save that as PDF with its skill (render … --to).',
      );
  }

  async writeMargins(): Promise<void> {
    const pages = this.#pdf.getPages();
    for (const [index, page] of pages.entries()) {
      const texts = [
        [this.#layout.header ?? '', this.#top + 24],
        [pages.length > 1 ? `${index + 1} / ${pages.length}` : '', margin - 30],
      ] as const;
      for (const [text, y] of texts) {
        const [line] = await breakLines(this.#fonts, [{ text }], 8.5, Infinity);
        drawLine(page, line!, margin + this.#width - line!.width, y, colors.muted);
      }
    }
  }

  /** Begins a new page unless this one has the room or is still empty. Returns whether it did. */
  #reserve(height: number): boolean {
    if (this.#y - height >= margin || this.#y === this.#top) return false;
    this.#page = this.#pdf.addPage(this.#layout.size);
    this.#y = this.#top;
    return true;
  }

  #fill(x: number, width: number, height: number, color: string): void {
    this.#page.drawRectangle({ x, y: this.#y - height, width, height, color: toColor(color) });
  }

  #place(line: Line, x: number, color: string, top = this.#y): void {
    drawLine(this.#page, line, x, top - line.size * 1.07, color);
  }

  async #writeHeading({ spans, align }: TextBlock, level: number, next?: Block): Promise<void> {
    const size = headingSizes[level - 1] ?? bodySize;
    const lines = await breakLines(this.#fonts, embolden(spans), size, this.#width);
    if (this.#y < this.#top) this.#y -= size * 0.8;
    // A heading stays with the beginning of its section.
    const following = next?.type === 'table' ? this.#getRoom(await this.#breakTable(next)) : 0;
    this.#reserve(lines.length * size * leading + Math.max(following + 14, 60));
    for (const line of lines) {
      this.#place(line, margin + this.#getSpaceBefore(line, align), this.#layout.accent);
      this.#y -= size * leading;
    }
    if (level === 1) this.#fill(margin, this.#width, 1, this.#layout.accent);
    this.#y -= level === 1 ? 14 : 3;
  }

  #getSpaceBefore(line: Line, align: Alignment = 'left', indent = 0): number {
    return shares[align] * (this.#width - indent - line.width);
  }

  async #writeText(block: TextBlock): Promise<void> {
    const { type } = block;
    const indent = type === 'item' ? (block.level + 1) * listIndent : type === 'paragraph' ? 0 : 12;
    const size = type === 'code' ? table.size : bodySize;
    const height = size * leading;
    const lines = await breakLines(this.#fonts, block.spans, size, this.#width - indent);
    this.#reserve(Math.min(lines.length, 2) * height);
    if (type === 'item') {
      const text = block.numbering ? `${block.numbering.number}.` : block.level % 2 ? '–' : '•';
      const [marker] = await breakLines(this.#fonts, [{ text }], size, Infinity);
      this.#place(marker!, margin + indent - marker!.width - 6, colors.text);
    }
    for (const line of lines) {
      this.#reserve(height);
      if (type === 'code') this.#fill(margin, this.#width, height, colors.shade);
      if (type === 'quote') this.#fill(margin, 2, height, this.#layout.accent);
      const left = indent + this.#getSpaceBefore(line, block.align, indent);
      this.#place(line, margin + left, type === 'quote' ? colors.muted : colors.text);
      this.#y -= height;
    }
    this.#y -= type === 'item' ? 4 : 8;
  }

  /** Returns the lines in the cells of each row. */
  async #breakTable(block: TableBlock): Promise<Line[][][]> {
    const widths = getColumnWidths(block, this.#width);
    const rows: Line[][][] = [];
    for (const [index, cells] of block.rows.entries()) {
      const broken: Line[][] = [];
      for (const [column, spans] of cells.entries()) {
        const width = widths[column]! - 2 * table.padding;
        const shown = block.hasHeader && index === 0 ? embolden(spans) : spans;
        broken.push(await breakLines(this.#fonts, shown, table.size, width));
      }
      rows.push(broken);
    }
    return rows;
  }

  /** Returns the height that a table needs on its first page. A short one stays whole, if there is room for a heading, too. */
  #getRoom(rows: Line[][][]): number {
    const height = rows.reduce((sum, row) => sum + heightOf(row), 0);
    const isWhole = rows.length <= maxRowsTogether && height < (this.#top - margin) * 0.8;
    const [header = 0, first = header] = rows.slice(0, 2).map(heightOf);
    return isWhole ? height : header + Math.max(first, 2 * header);
  }

  async #writeTable(block: TableBlock): Promise<void> {
    refusePictures(block);
    const widths = getColumnWidths(block, this.#width);
    const rows = await this.#breakTable(block);
    this.#reserve(this.#getRoom(rows));
    const header = block.hasHeader ? rows.shift() : undefined;
    const headerHeight = header ? heightOf(header) : 0;
    const draw = (row: Line[][]) => {
      if (row === header) this.#fill(margin, this.#width, heightOf(row), this.#layout.accent);
      let left = margin;
      for (const [column, lines] of row.entries()) {
        const share = shares[block.align[column]!];
        for (const [index, line] of lines.entries()) {
          const x =
            left + table.padding + share * (widths[column]! - 2 * table.padding - line.width);
          this.#place(
            line,
            x,
            row === header ? colors.white : colors.text,
            this.#y - table.padding - index * tableLineHeight,
          );
        }
        left += widths[column]!;
      }
      this.#y -= heightOf(row);
      this.#fill(margin, this.#width, 0.5, colors.rule);
    };
    if (header) draw(header);
    for (const row of rows) {
      if (headerHeight + heightOf(row) > this.#top - margin) {
        throw new InputError(
          'A table row is taller than a page. Move its long text out of the table.',
        );
      }
      if (this.#reserve(heightOf(row)) && header) draw(header);
      draw(row);
    }
    this.#y -= 12;
  }

  async #writePicture(picture: Picture, caption: string): Promise<void> {
    const size = fitInto(picture, { width: this.#width, height: 400 }, 0.75);
    const side = { left: 0, center: 0.5, right: 1 }[picture.align ?? 'center'];
    const place = (width: number) => margin + (this.#width - width) * side;
    const lines = caption ? await breakLines(this.#fonts, [{ text: caption }], 9, this.#width) : [];
    this.#reserve(size.height + 4 + lines.length * 9 * leading);
    const image = await embedPicture(this.#pdf, picture);
    this.#page.drawImage(image, { ...size, x: place(size.width), y: this.#y - size.height });
    this.#y -= size.height + 4;
    for (const line of lines) {
      this.#place(line, place(line.width), colors.muted);
      this.#y -= line.size * leading;
    }
    this.#y -= 8;
  }
}

function embolden(spans: Span[]): Span[] {
  return spans.map((span) => ({ ...span, bold: true }));
}
