import { readFile } from 'node:fs/promises';
import { createCanvas, loadImage, type SKRSContext2D } from '@napi-rs/canvas';
import {
  type NodeCanvasFactory,
  openDocxDocument,
  openPptxPresentation,
  openXlsxWorkbook,
  type XlsxWorkbookSession,
} from '@silurus/ooxml/node';
import { format, getFormatFromId } from 'numfmt';

const width = 640;
const megabyte = 1024 * 1024;
const limits = {
  resourceLimits: { maxArchiveEntryBytes: 64 * megabyte, maxTotalInflatedBytes: 128 * megabyte },
};

const factory = {
  createCanvas,
  loadImage: (data) => loadImage(Buffer.from(data as Uint8Array)),
} as NodeCanvasFactory;

/** Draws the first page, slide or sheet of an office file as a PNG image. */
export async function drawOfficeFile(file: string, extension: string): Promise<Buffer> {
  const bytes = await readFile(file);
  if (extension === '.docx') return drawDocument(bytes);
  return extension === '.pptx' ? drawPresentation(bytes) : drawWorkbook(bytes);
}

async function drawDocument(bytes: Buffer): Promise<Buffer> {
  const document = await openDocxDocument(bytes, { ...limits, factory });
  const page = await document.renderPage(0, { width, dpr: 1 });
  return Buffer.from(await page.toBuffer!('image/png'));
}

async function drawPresentation(bytes: Buffer): Promise<Buffer> {
  const presentation = await openPptxPresentation(bytes, limits);
  const height = Math.round((width * presentation.slideHeight) / presentation.slideWidth);
  const canvas = createCanvas(width, height);
  for await (const slide of presentation.slides()) {
    await presentation.renderSlide(canvas as never, slide, { width, dpr: 1, factory });
    break;
  }
  return canvas.toBuffer('image/png');
}

const rowHeight = 30;
const columnWidth = 128;
const shownRows = 16;
const shownColumns = width / columnWidth;

/** Draws the first cells of the first sheet, which is enough to recognise a workbook. */
async function drawWorkbook(bytes: Buffer): Promise<Buffer> {
  const workbook = await openXlsxWorkbook(bytes, limits);
  const canvas = createCanvas(width, rowHeight * shownRows);
  const context = canvas.getContext('2d');
  context.fillStyle = '#ffffff';
  context.fillRect(0, 0, canvas.width, canvas.height);
  for await (const chunk of workbook.worksheetRows(0)) {
    if (chunk.kind !== 'rows') break;
    const cells = chunk.rows
      .filter(({ index }) => index <= shownRows)
      .flatMap((row) => row.cells)
      .filter(({ col }) => col <= shownColumns);
    for (const cell of cells) drawCell(context, cell, workbook.workbookIndex);
    if (chunk.rows.at(-1)!.index >= shownRows) break;
  }
  context.fillStyle = '#0000001a';
  for (let row = 1; row < shownRows; row += 1) context.fillRect(0, row * rowHeight, width, 1);
  for (let column = 1; column < shownColumns; column += 1)
    context.fillRect(column * columnWidth, 0, 1, canvas.height);
  return canvas.toBuffer('image/png');
}

type Cell = Extract<
  Awaited<ReturnType<ReturnType<XlsxWorkbookSession['worksheetRows']>['next']>>['value'],
  { kind: 'rows' }
>['rows'][number]['cells'][number];

function drawCell(
  context: SKRSContext2D,
  { col, row, value, styleIndex = 0 }: Cell,
  { styles, sharedStrings }: XlsxWorkbookSession['workbookIndex'],
): void {
  const { fillId = 0, fontId = 0, numFmtId = 0, alignH } = styles.cellXfs[styleIndex] ?? {};
  const { patternType, fgColor } = styles.fills[fillId] ?? {};
  const font = styles.fonts[fontId];
  const [left, top] = [(col - 1) * columnWidth, (row - 1) * rowHeight];
  context.save();
  context.beginPath();
  context.rect(left, top, columnWidth, rowHeight);
  context.clip();
  if (patternType === 'solid' && fgColor) {
    context.fillStyle = toCssColour(fgColor);
    context.fillRect(left, top, columnWidth, rowHeight);
  }
  const code = styles.numFmts.find((each) => each.numFmtId === numFmtId)?.formatCode;
  const text =
    value.type === 'number'
      ? format(code ?? getFormatFromId(numFmtId), value.number, { throws: false })
      : value.type === 'shared'
        ? (sharedStrings[value.si]?.text ?? '')
        : value.type === 'text'
          ? value.text
          : '';
  const isAtRight = alignH ? alignH === 'right' : value.type === 'number';
  context.font = `${font?.bold ? 'bold ' : ''}17px sans-serif`;
  context.fillStyle = toCssColour(font?.color ?? '#000000');
  context.textBaseline = 'middle';
  context.textAlign = isAtRight ? 'right' : 'left';
  context.fillText(text, isAtRight ? left + columnWidth - 6 : left + 6, top + rowHeight / 2);
  context.restore();
}

/** The library leaves out the number sign. */
function toCssColour(colour: string): string {
  return colour.startsWith('#') ? colour : `#${colour.slice(-6)}`;
}
