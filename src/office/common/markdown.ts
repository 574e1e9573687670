import type * as Mdast from 'mdast';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import { unified } from 'unified';
import { quotePictures } from '#shared/markdown-pictures.ts';
import { type Chart, chartSchema } from './chart-schema.ts';
import { parseJson } from './command-line.ts';
import { InputError } from './input-error.ts';
import { fitInto, type Picture, readPicture } from './picture.ts';
import { type Alignment, simplifyMarkdown } from './simplify-markdown.ts';
import { estimateWidth } from './theme.ts';

/** A piece of text in one format. It may contain line breaks. */
export interface Span {
  text: string;
  /** In the cell of a table, whose text is then the caption. */
  picture?: Picture;
  bold?: boolean;
  italic?: boolean;
  strike?: boolean;
  code?: boolean;
  link?: string;
}

export type TextBlock = { spans: Span[]; align?: Alignment } & (
  | { type: 'heading'; level: number }
  | { type: 'paragraph' | 'quote' | 'code' }
  | { type: 'item'; level: number; numbering?: { start: number; number: number } }
);

export interface TableBlock {
  type: 'table';
  rows: Span[][][];
  /** False for a form, whose Markdown has an empty first row. */
  hasHeader: boolean;
  align: Alignment[];
}

export type VisualBlock =
  | TableBlock
  | { type: 'picture'; picture: Picture; caption: string }
  | { type: 'chart'; chart: Chart };

export type Block = TextBlock | VisualBlock | { type: 'break' };

declare module 'mdast' {
  interface ImageData {
    picture?: Picture;
    /** The wanted width in pixels. */
    width?: number;
  }
}

/** In pixels, of which an inch has 96. */
const maxLogoSize = { width: 300, height: 100 };
const figure = /^[-+−–(]?[$€£¥]?\s?\d[\d.,\s]*(?:%|[kKM万亿元€])?\)?$/;
// CommonMark does not close bold text after punctuation unless a space follows, and Chinese has no spaces.
const chineseBold = /\*\*(?=[^*]*\*\*)([^*]*[\u3000-\u303F\uFF00-\uFF60“”][^*]*)\*\*/;

/** The room for a name or a signature, in characters. */
const handwritingWidth = 20;
/** The room for a picture in a table, in characters. */
const pictureWidth = 40;

/** Languages that write a blank here want no new line after the number. */
const blankBeforeUnit = /(?<=\d) (?=[%‰€$£¥°])/g;

/** Parses Markdown into the flat list of blocks that every format renders. Loads the pictures that it names. */
export async function parseMarkdown(markdown: string): Promise<Block[]> {
  const root = unified()
    // The text between the tags of a block is Markdown, too.
    .data('micromarkExtensions', [{ disable: { null: ['htmlFlow'] } }])
    .use(remarkParse)
    .use(remarkGfm, { singleTilde: false })
    .parse(quotePictures(markdown));
  simplifyMarkdown(root);
  await loadPictures(root);
  const [first, ...others] = root.children.flatMap((node) => toBlocks(node, 0));
  return first ? [shrinkLogo(first), ...others] : [];
}

async function loadPictures(node: Mdast.Nodes): Promise<void> {
  if (node.type === 'image') {
    const picture = await readPicture(node.url);
    const { width } = node.data ?? {};
    const height = picture.height * ((width ?? 0) / picture.width);
    node.data = { picture: width ? { ...picture, width, height, isSized: true } : picture };
  } else if ('children' in node) for (const child of node.children) await loadPictures(child);
}

/** A logo above the text is no figure, which would fill the width and have a caption. */
function shrinkLogo(block: Block): Block {
  if (block.type !== 'picture' || !/logo|标志|徽标/i.test(block.caption)) return block;
  const size = block.picture.isSized ? {} : fitInto(block.picture, maxLogoSize, 1);
  return { ...block, picture: { ...block.picture, ...size }, caption: '' };
}

export function plainText(spans: Span[]): string {
  return spans.map(({ text }) => text).join('');
}

export function hasPicture(spans: Span[]): boolean {
  return spans.some(({ picture }) => picture);
}

/** Throws for a table with pictures, where these would be missing. */
export function refusePictures({ rows }: TableBlock): void {
  if (rows.flat().some(hasPicture))
    throw new InputError('A table cannot hold pictures here. Put each on a line of its own.');
}

export function isText(block: Block): block is TextBlock {
  return 'spans' in block;
}

/** Divides a width among a table's columns according to their content. */
export function getColumnWidths({ rows, hasHeader, align }: TableBlock, total: number): number[] {
  const weights = align.map((_, column) => {
    const widths = rows.map((row) => {
      const spans = row[column] ?? [];
      return hasPicture(spans) ? pictureWidth : estimateWidth(plainText(spans));
    });
    const isToFillIn = widths.slice(Number(hasHeader)).every((width) => width === 0);
    return Math.min(Math.max(...widths, isToFillIn ? handwritingWidth : 0), 40) + 6;
  });
  const sum = weights.reduce((a, b) => a + b);
  return weights.map((weight) => (total * weight) / sum);
}

function toBlocks(node: Mdast.RootContent, level: number): Block[] {
  if (node.type === 'heading')
    return [{ type: 'heading', level: node.depth, spans: toSpans(node), align: node.data?.align }];
  if (node.type === 'paragraph') return splitAtPictures(node);
  if (node.type === 'list') return toItems(node, level);
  if (node.type === 'table') return [toTable(node)];
  if (node.type === 'thematicBreak') return [{ type: 'break' }];
  if (node.type === 'code') {
    return node.lang === 'chart'
      ? [{ type: 'chart', chart: parseJson(node.value, chartSchema) }]
      : [{ type: 'code', spans: [{ text: node.value, code: true }] }];
  }
  if (node.type === 'blockquote') {
    return node.children
      .flatMap((child) => toBlocks(child, level))
      .map((block) => (block.type === 'paragraph' ? { ...block, type: 'quote' } : block));
  }
  const spans = toSpans(node);
  return plainText(spans).trim() ? [{ type: 'paragraph', spans }] : [];
}

function splitAtPictures(paragraph: Mdast.Paragraph): Block[] {
  const blocks: Block[] = [];
  for (const child of paragraph.children) {
    const last = blocks.at(-1);
    const picture = child.type === 'image' && child.data?.picture;
    if (picture) {
      const { align } = paragraph.data ?? {};
      blocks.push({ type: 'picture', picture: { ...picture, align }, caption: child.alt ?? '' });
    } else if (last?.type === 'paragraph') last.spans.push(...toSpans(child));
    else blocks.push({ type: 'paragraph', spans: toSpans(child), align: paragraph.data?.align });
  }
  return blocks.filter((block) => !isText(block) || plainText(block.spans).trim());
}

function toItems(list: Mdast.List, level: number): Block[] {
  const start = list.start ?? 1;
  return list.children.flatMap((item, index): Block[] => {
    const blocks = item.children.flatMap((child) => toBlocks(child, level + 1));
    const [first] = blocks;
    if (first?.type !== 'paragraph') return blocks;
    if (typeof item.checked === 'boolean') {
      // The box stands in place of the bullet.
      const spans = [{ text: item.checked ? '☑ ' : '☐ ' }, ...first.spans];
      return blocks.with(0, { type: 'paragraph', spans });
    }
    const numbering = list.ordered ? { start, number: start + index } : undefined;
    return blocks.with(0, { type: 'item', level, numbering, spans: first.spans });
  });
}

function toTable(table: Mdast.Table): TableBlock {
  const declared = table.align ?? [];
  const rows = table.children.map(({ children }) =>
    declared.map((_, column) => (children[column] ? toSpans(children[column]) : [])),
  );
  const isForm =
    rows.length > 1 && rows[0]!.every((spans) => !plainText(spans).trim() && !hasPicture(spans));
  if (isForm) rows.shift();
  const hasHeader = !isForm && !rows[0]!.some(hasPicture);
  const align = declared.map((alignment, column) => {
    // A price may stand beside the old one, crossed out.
    const texts = rows.slice(Number(hasHeader)).flatMap((row) => {
      const valid = (row[column] ?? []).filter(({ strike }) => !strike);
      return plainText(valid).trim() || [];
    });
    return (
      alignment ?? (texts.length > 0 && texts.every((text) => figure.test(text)) ? 'right' : 'left')
    );
  });
  return { type: 'table', rows, hasHeader, align };
}

function toSpans(node: Mdast.RootContent, inherited: Omit<Span, 'text'> = {}): Span[] {
  const format = { ...inherited };
  if (node.type === 'strong') format.bold = true;
  if (node.type === 'emphasis') format.italic = true;
  if (node.type === 'delete') format.strike = true;
  if (node.type === 'inlineCode') format.code = true;
  if (node.type === 'link' && /^(?:https?|mailto):/i.test(node.url)) format.link = node.url;
  if ('children' in node) return node.children.flatMap((child) => toSpans(child, format));
  if (node.type === 'break') return [{ text: '\n' }];
  if (node.type === 'image')
    return [{ ...format, text: node.alt ?? '', picture: node.data?.picture }];
  if (!('value' in node)) return [];
  return node.value
    .replace(blankBeforeUnit, '\u00A0')
    .split(chineseBold)
    .map((text, index) => ({ ...format, text, ...(index % 2 === 1 && { bold: true }) }));
}
