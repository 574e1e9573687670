import {
  degrees,
  layoutMultilineText,
  PDFCheckBox,
  PDFDocument,
  PDFDropdown,
  type PDFFont,
  PDFOptionList,
  type PDFPage,
  PDFRadioGroup,
  PDFTextField,
} from '@cantoo/pdf-lib';
import * as z from 'zod';
import { applyEach, type Output } from '../common/command-line.ts';
import { readInputFile } from '../common/files.ts';
import { InputError } from '../common/input-error.ts';
import { parseNumberList } from '../common/paging.ts';
import { readPicture } from '../common/picture.ts';
import { colors } from '../common/theme.ts';
import { embedPicture } from './create.ts';
import { damagedError, encryptedError, readPdfFile } from './pdf-file.ts';
import { FontSet } from './fonts.ts';
import { toColor } from './typesetting.ts';

const maxAutomaticSize = 12;
const pages = z.coerce.string().optional();
/** A point on the page as it is displayed, measured from the top left corner. */
const position = { pages: z.coerce.string(), x: z.number(), y: z.number() };
const text = z.string().min(1);

export const operationSchema = z.discriminatedUnion('op', [
  z.strictObject({
    op: z.literal('fill'),
    fields: z.record(z.string(), z.union([z.string(), z.boolean()])),
  }),
  z.strictObject({
    op: z.literal('text'),
    ...position,
    text,
    size: z.number().positive().default(11),
  }),
  z.strictObject({
    op: z.literal('picture'),
    ...position,
    file: z.string(),
    width: z.number().positive(),
  }),
  z.strictObject({ op: z.literal('watermark'), pages, text }),
  z.strictObject({ op: z.literal('rotate'), pages, degrees: z.literal([90, 180, 270]) }),
]);

type Operation = z.infer<typeof operationSchema>;

export async function editPdf(file: string, operations: Operation[]): Promise<Output> {
  const pdf = await open(file);
  const fonts = new FontSet(pdf);
  await applyEach(operations, async (operation) => {
    if (operation.op === 'fill') return fillForm(pdf, fonts, operation.fields);
    const draw = await prepareDrawing(pdf, fonts, operation);
    for (const number of parseNumberList(operation.pages, pdf.getPageCount()))
      draw(pdf.getPage(number - 1));
  });
  const isSigned = readInputFile(file).includes('/ByteRange');
  return {
    content: await pdf.save({ updateFieldAppearances: false }),
    notes: isSigned
      ? ['The file was signed. The signature is not valid for the changed file.']
      : [],
  };
}

/** Copies pages into a new file. A source is a path, optionally followed by a colon and a list of pages. */
export async function mergePdfs(sources: string[]): Promise<Output> {
  if (sources.length === 0) throw new InputError('Name the new file first, and then its sources.');
  const merged = await PDFDocument.create();
  const notes = [];
  for (const source of sources) {
    const [, file = source, list] = /^(.+):([\d,-]+)$/.exec(source) ?? [];
    const pdf = await open(file);
    const indexes = parseNumberList(list, pdf.getPageCount()).map((number) => number - 1);
    for (const page of await merged.copyPages(pdf, indexes)) merged.addPage(page);
    if (pdf.catalog.getAcroForm())
      notes.push(`The form fields of ${file} may no longer be editable.`);
  }
  return { content: await merged.save(), notes: [`${merged.getPageCount()} pages`, ...notes] };
}

async function open(file: string): Promise<PDFDocument> {
  const bytes = readPdfFile(file);
  try {
    // Many forms and statements are encrypted, but open without a password.
    const pdf = await PDFDocument.load(bytes, { updateMetadata: false, password: '' });
    if (pdf.getPageCount() > 0) return pdf;
  } catch (error) {
    if (error instanceof Error && /encrypt|password/i.test(error.message))
      throw encryptedError(file);
  }
  throw damagedError(file);
}

async function fillForm(
  pdf: PDFDocument,
  fonts: FontSet,
  values: Record<string, string | boolean>,
): Promise<void> {
  const form = pdf.getForm();
  for (const [name, value] of Object.entries(values)) {
    const field = form.getFieldMaybe(name);
    const isChoice =
      field instanceof PDFDropdown ||
      field instanceof PDFOptionList ||
      field instanceof PDFRadioGroup;
    if (field instanceof PDFCheckBox && typeof value === 'boolean') {
      if (value) field.check();
      else field.uncheck();
    } else if (field instanceof PDFTextField && typeof value === 'string') {
      const font = await fonts.find(value);
      field.setText(value);
      if (field.isMultiline()) limitAutomaticSize(field, value, font);
      field.updateAppearances(font);
    } else if (isChoice && typeof value === 'string') {
      if (!field.getOptions().includes(value))
        throw new InputError(`"${name}" takes one of: ${field.getOptions().join(', ')}.`);
      field.select(value);
      if (!(field instanceof PDFRadioGroup))
        field.updateAppearances(await fonts.find(field.getOptions().join('')));
    } else
      throw new InputError(
        `There is no field "${name}" that takes this value. The output of "read" lists them.`,
      );
  }
}

/** The library would enlarge a short text until it fills a field of several lines. */
function limitAutomaticSize(field: PDFTextField, value: string, font: PDFFont): void {
  const widgets = field.acroField.getWidgets();
  const bounds = widgets[0]?.getRectangle();
  if (!bounds) return;
  const layout = layoutMultilineText(value, { alignment: field.getAlignment(), font, bounds });
  const size = Math.min(layout.fontSize, maxAutomaticSize);
  const holders = [field.acroField, ...widgets];
  for (const holder of holders) {
    const appearance = holder.getDefaultAppearance();
    // A size of 0 means that the program chooses it.
    if (appearance)
      holder.setDefaultAppearance(appearance.replace(/\s0(?:\.0*)?\s+Tf/, ` ${size} Tf`));
  }
  if (!holders.some((holder) => holder.getDefaultAppearance()))
    field.acroField.setDefaultAppearance(`/Helv ${size} Tf 0 g`);
}

async function prepareDrawing(
  pdf: PDFDocument,
  fonts: FontSet,
  operation: Exclude<Operation, { op: 'fill' }>,
): Promise<(page: PDFPage) => void> {
  if (operation.op === 'rotate') {
    return (page) =>
      page.setRotation(degrees((page.getRotation().angle + operation.degrees) % 360));
  }
  if (operation.op === 'picture') {
    const image = await embedPicture(pdf, await readPicture(operation.file));
    const size = image.scale(operation.width / image.width);
    return (page) =>
      page.drawImage(image, {
        ...size,
        ...viewOf(page).locate(operation.x, operation.y + size.height),
      });
  }
  const font = await fonts.find(operation.text, { bold: operation.op === 'watermark' });
  if (operation.op === 'text') {
    const { x, y, size } = operation;
    return (page) =>
      page.drawText(operation.text, {
        font,
        size,
        lineHeight: size * 1.3,
        ...viewOf(page).locate(x, y + size),
      });
  }
  return (page) => {
    const { width, height, locate } = viewOf(page);
    const size = Math.min(
      (0.9 * Math.min(width, height)) / font.widthOfTextAtSize(operation.text, 1),
      110,
    );
    // At 45 degrees, the text starts this far to the left of the centre and below it.
    const offset = font.widthOfTextAtSize(operation.text, size) / 2 / Math.SQRT2;
    const start = locate(width / 2 - offset + size / 4, height / 2 + offset + size / 4, 45);
    page.drawText(operation.text, {
      font,
      size,
      color: toColor(colors.muted),
      opacity: 0.2,
      ...start,
    });
  };
}

/** Returns the displayed size of a page, and converts displayed positions to those of its unrotated content. */
function viewOf(page: PDFPage) {
  const { x: left, y: bottom, width, height } = page.getCropBox();
  const quarters = (((page.getRotation().angle / 90) % 4) + 4) % 4;
  const locate = (x: number, y: number, tilt = 0) => {
    const points = [
      [x, height - y],
      [y, x],
      [width - x, y],
      [width - y, height - x],
    ] as const;
    const [across, up] = points[quarters]!;
    return { x: left + across, y: bottom + up, rotate: degrees(quarters * 90 + tilt) };
  };
  return quarters % 2 === 0 ? { width, height, locate } : { width: height, height: width, locate };
}
