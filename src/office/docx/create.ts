import * as docx from 'docx';
import type { Chart } from '../common/chart-schema.ts';
import {
  type Block,
  getColumnWidths,
  hasPicture,
  isText,
  plainText,
  type Span,
  type TableBlock,
  type TextBlock,
} from '../common/markdown.ts';
import { fitInto, type Picture } from '../common/picture.ts';
import { colors, fonts, hasChinese, maxRowsTogether } from '../common/theme.ts';
import { addChartPart, emuPerPoint } from '../ooxml/charts.ts';
import { OfficePackage } from '../ooxml/office-package.ts';
import {
  append,
  attribute,
  child,
  descendants,
  escapeXml,
  remove,
  stripControls,
} from '../ooxml/xml.ts';
import { createStyles, paragraphSpacing } from './styles.ts';

export const twipsPerPoint = 20;
export const marginPoints = 68;
export const createdPart = 'word/document.xml';
const pixelsPerPoint = 4 / 3;
const chartBookmark = 'chart_';
const chartHeight = 220;
/** Two photos fit on a page, with their captions and a heading. */
const maxPictureHeight = 290;
const cellPadding = 110;

interface Layout {
  accent: string;
  paper: [number, number];
  isLandscape?: boolean;
  header?: string;
  /** What the blocks will become a part of, if not a document of their own. */
  target?: 'text' | 'letterhead';
}

/** Creates a document. A first-level heading is its title, and second-level ones begin its sections. */
export async function createDocument(blocks: Block[], layout: Layout): Promise<OfficePackage> {
  const { accent, paper, isLandscape, header, target } = layout;
  const textWidth = paper[isLandscape ? 1 : 0] - 2 * marginPoints;
  const title = blocks.find((block) => block.type === 'heading');
  const isLetter = !title && target !== 'text';
  const writer = new BodyWriter(layout, textWidth, isLetter);
  const letters = isLetter && !target ? splitLetters(blocks) : [blocks];
  const margin = marginPoints * twipsPerPoint;
  const inMargin = (content: string) => ({
    children: [
      new docx.Paragraph({
        style: 'Margin',
        alignment: 'right',
        children: [new docx.TextRun({ children: [content] })],
      }),
    ],
  });
  const page = {
    size: {
      width: Math.round(paper[0] * twipsPerPoint),
      height: Math.round(paper[1] * twipsPerPoint),
      orientation: isLandscape ? ('landscape' as const) : ('portrait' as const),
    },
    margin: { top: margin, right: margin, bottom: margin, left: margin },
    pageNumbers: { start: 1 },
  };
  const document = new docx.Document({
    title: title && stripControls(plainText(title.spans)),
    styles: createStyles(
      accent,
      blocks.filter(isText).some(({ spans }) => hasChinese(plainText(spans))),
    ),
    numbering: { config: writer.lists },
    sections: letters.map((letter) => ({
      properties: { page, titlePage: isLetter },
      headers: header
        ? {
            default: new docx.Header(inMargin(header)),
            first: isLetter ? new docx.Header(inMargin(header)) : undefined,
          }
        : undefined,
      footers: { default: new docx.Footer(inMargin(docx.PageNumber.CURRENT)) },
      children: letter.flatMap((block, index) =>
        writer.write(block, letter[index - 1], letter[index + 1]),
      ),
    })),
  });
  const archive = new OfficePackage(await docx.Packer.toBuffer(document));
  await insertCharts(archive, writer.charts, accent, textWidth);
  renumberDrawings(archive);
  return archive;
}

class BodyWriter {
  readonly lists = [defineList('bullets')];
  readonly charts: Chart[] = [];
  readonly #listByLevel = new Map<number, string>();
  readonly #accent: string;
  readonly #width: number;
  /** Letters have their address, date and signature set apart, and page numbers from the second page on. */
  readonly #isLetter: boolean;
  readonly #spacing: number | undefined;

  constructor({ accent, target }: Layout, width: number, isLetter: boolean) {
    this.#accent = accent;
    this.#width = width;
    this.#isLetter = isLetter;
    // The style of a letterhead, which has no text, often sets no paragraphs apart.
    this.#spacing = target === 'letterhead' ? paragraphSpacing : undefined;
  }

  write(block: Block, previous?: Block, next?: Block): (docx.Paragraph | docx.Table)[] {
    const pageBreakBefore = previous?.type === 'break' || undefined;
    if (isText(block)) {
      // A table has no spacing of its own, and list items have little.
      const endsGroup =
        previous?.type === 'table' || (previous?.type === 'item' && block.type !== 'item');
      const needsGap = endsGroup && block.type !== 'heading';
      const before = this.#getLetterGap(block, previous, next) ?? (needsGap ? 200 : undefined);
      const after =
        block.type === 'item' && next?.type === 'table'
          ? 200
          : block.type === 'paragraph'
            ? this.#spacing
            : undefined;
      const spacing = before || after ? { before, after } : undefined;
      const children = toRuns(block.spans);
      // The sentence that introduces a table, a picture or a chart stays with it.
      const keepNext = (block.type === 'paragraph' && next && isVisual(next)) || undefined;
      const style = this.#getStyle(block);
      return [
        new docx.Paragraph({
          ...style,
          alignment: block.align,
          keepNext,
          pageBreakBefore,
          spacing,
          children,
        }),
      ];
    }
    if (block.type === 'break') return [];
    // Word would join two adjacent tables.
    const gap =
      pageBreakBefore || previous?.type === 'table'
        ? [new docx.Paragraph({ pageBreakBefore })]
        : [];
    if (block.type === 'table') return [...gap, this.#writeTable(block)];
    if (block.type === 'picture')
      return [...gap, ...this.#writePicture(block.picture, block.caption)];
    const id = `${chartBookmark}${this.charts.push(block.chart) - 1}`;
    return [...gap, new docx.Paragraph({ children: [new docx.Bookmark({ id, children: [] })] })];
  }

  /** Returns the space around the addresses of a letter, and above the printed name, where it is signed. */
  #getLetterGap(block: Block, previous?: Block, next?: Block): number | undefined {
    if (!this.#isLetter || !previous || previous.type === 'break') return undefined;
    if (hasLines(previous)) return 400;
    const isName = !next && endsOpen(previous) && endsOpen(block);
    return isName || hasLines(block) ? 700 : undefined;
  }

  #getStyle(block: TextBlock): docx.IParagraphOptions {
    if (block.type === 'heading') {
      return { style: block.level === 1 ? 'Title' : `Heading${Math.min(block.level - 1, 4)}` };
    }
    if (block.type !== 'item') {
      return { style: { paragraph: undefined, quote: 'Quote', code: 'Code' }[block.type] };
    }
    const { level, numbering } = block;
    if (!numbering) return { numbering: { reference: 'bullets', level } };
    if (numbering.number === numbering.start || !this.#listByLevel.has(level)) {
      const list = defineList(`numbers${this.lists.length}`, numbering.number);
      this.lists.push(list);
      this.#listByLevel.set(level, list.reference);
    }
    return { numbering: { reference: this.#listByLevel.get(level)!, level } };
  }

  #writeTable(table: TableBlock): docx.Table {
    const columnWidths = getColumnWidths(table, this.#width * twipsPerPoint).map(Math.round);
    const { hasHeader } = table;
    const pictureRows = table.rows.filter((cells) => cells.some(hasPicture));
    const isTogether = table.rows.length <= maxRowsTogether && pictureRows.length === 0;
    // Photos side by side need no lines. A form has lines around each field, and room to write by hand.
    const arePhotos = pictureRows.length === table.rows.length;
    const rule = {
      style: arePhotos ? docx.BorderStyle.NONE : docx.BorderStyle.SINGLE,
      size: 4,
      color: hasHeader ? colors.rule : colors.muted,
    };
    const side = hasHeader ? { style: docx.BorderStyle.NONE, size: 0 } : rule;
    const padding = hasHeader ? 70 : 130;
    const writeCell = (spans: Span[], column: number, row: number) => {
      const isHeader = hasHeader && row === 0;
      const isLast = row === table.rows.length - 1;
      const width = (columnWidths[column]! - 2 * cellPadding) / twipsPerPoint;
      const pictures = spans.flatMap(({ picture, text }) =>
        picture ? this.#writePicture(picture, text, width) : [],
      );
      const texts = spans.filter(({ picture }) => !picture);
      return new docx.TableCell({
        width: { size: columnWidths[column]!, type: 'dxa' },
        shading: isHeader ? { type: 'clear', fill: this.#accent } : undefined,
        children: [
          ...pictures,
          ...(pictures.length === 0 || texts.length > 0
            ? [
                new docx.Paragraph({
                  style: 'TableText',
                  alignment: table.align[column],
                  keepNext: ((isHeader || isTogether) && !isLast) || undefined,
                  children: toRuns(texts, isHeader ? { bold: true, color: colors.white } : {}),
                }),
              ]
            : []),
        ],
      });
    };
    return new docx.Table({
      columnWidths,
      width: { size: Math.round(this.#width * twipsPerPoint), type: 'dxa' },
      layout: 'fixed',
      margins: { top: padding, bottom: padding, left: cellPadding, right: cellPadding },
      borders: {
        top: rule,
        bottom: rule,
        insideHorizontal: rule,
        left: side,
        right: side,
        insideVertical: side,
      },
      rows: table.rows.map(
        (cells, row) =>
          new docx.TableRow({
            tableHeader: (hasHeader && row === 0) || undefined,
            cantSplit: true,
            children: cells.map((spans, column) => writeCell(spans, column, row)),
          }),
      ),
    });
  }

  #writePicture(picture: Picture, caption: string, width = this.#width): docx.Paragraph[] {
    const box = { width: width * pixelsPerPoint, height: maxPictureHeight * pixelsPerPoint };
    const image = new docx.ImageRun({
      type: picture.type,
      data: picture.data,
      transformation: fitInto(picture, box, 1),
      altText: { name: 'Picture', description: caption },
    });
    return [
      new docx.Paragraph({
        alignment: picture.align ?? 'center',
        spacing: { before: 160 },
        keepNext: Boolean(caption),
        children: [image],
      }),
      ...(caption ? [new docx.Paragraph({ style: 'Caption', text: caption })] : []),
    ];
  }
}

/** Begins another letter where a new page has an address at its top, so that the pages of each are counted from one. */
function splitLetters(blocks: Block[]): Block[][] {
  const letters: Block[][] = [[]];
  for (const [index, block] of blocks.entries()) {
    const next = blocks[index + 1];
    if (block.type === 'break' && next && hasLines(next)) letters.push([]);
    else letters.at(-1)!.push(block);
  }
  return letters;
}

/** Returns whether the text is made of lines, as an address is. */
function hasLines(block: Block): boolean {
  return isText(block) && plainText(block.spans).includes('\n');
}

/** Returns whether a paragraph is no sentence, as the closing of a letter and the name below it. */
function endsOpen(block: Block): boolean {
  return block.type === 'paragraph' && !/[.:!?。：！？]\s*$/.test(plainText(block.spans));
}

function isVisual(block: Block): boolean {
  return !isText(block) && block.type !== 'break';
}

/** Defines a numbered list, or a list with bullets if there is no `start`. */
function defineList(reference: string, start?: number) {
  const levels = Array.from({ length: 9 }, (_, level): docx.ILevelsOptions => ({
    level,
    start,
    format: start === undefined ? 'bullet' : 'decimal',
    text: start === undefined ? (level % 2 === 0 ? '•' : '–') : `%${level + 1}.`,
    style: { paragraph: { indent: { left: 400 * (level + 1), hanging: 340 } } },
  }));
  return { reference, levels };
}

function toRuns(spans: Span[], base: docx.IRunOptions = {}): docx.ParagraphChild[] {
  return spans.flatMap(({ text, bold, italic, strike, code, link }): docx.ParagraphChild[] => {
    // Otherwise Word takes the quotation marks, dashes and boxes in Chinese text from the Latin font.
    const chinese = hasChinese(text) ? { hint: 'eastAsia' } : undefined;
    const format = { bold, italics: italic, strike, font: code ? fonts.code : chinese, ...base };
    const style = link && 'Hyperlink';
    const runs = stripControls(text)
      .split('\n')
      .map(
        (line, index) =>
          new docx.TextRun({ ...format, style, text: line, break: Math.sign(index) }),
      );
    return link ? [new docx.ExternalHyperlink({ link, children: runs })] : runs;
  });
}

/** Replaces the bookmarks that `BodyWriter` left with charts. */
async function insertCharts(
  archive: OfficePackage,
  charts: Chart[],
  accent: string,
  width: number,
) {
  for (const paragraph of descendants(archive.xml(createdPart), 'w:p')) {
    const bookmark = child(paragraph, 'w:bookmarkStart');
    if (!bookmark) continue;
    const chart = charts[Number(attribute(bookmark, 'w:name')?.slice(chartBookmark.length))]!;
    const size = { width, height: chartHeight };
    const { graphic } = await addChartPart({ archive, part: createdPart }, chart, accent, size);
    remove(bookmark, child(paragraph, 'w:bookmarkEnd'));
    append(
      paragraph,
      `<w:r><w:drawing><wp:inline>
        <wp:extent cx="${Math.round(width * emuPerPoint)}" cy="${chartHeight * emuPerPoint}"/>
        <wp:docPr id="0" name="Chart" descr="${escapeXml(chart.title ?? '')}"/>${graphic}
      </wp:inline></w:drawing></w:r>`,
    );
  }
}

function renumberDrawings(archive: OfficePackage): void {
  for (const [index, drawing] of descendants(archive.xml(createdPart), 'wp:docPr').entries()) {
    drawing.setAttribute('id', String(index + 1));
  }
}
