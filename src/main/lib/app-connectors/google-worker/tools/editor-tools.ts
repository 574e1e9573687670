import * as z from 'zod';
import type { googleSubConnectors } from '#shared/app-connectors/google-tools.ts';
import {
  createDocument,
  findGoogleDocumentTextRange,
  getDocument,
  getDocumentParagraphRange,
  getDocumentTables,
  insertDocumentText,
  replaceDocumentText,
} from '../docs/documents.ts';
import {
  addSheet,
  appendToSpreadsheet,
  createSpreadsheet,
  getSpreadsheetCells,
  getSpreadsheetMetadata,
  readSpreadsheet,
  writeSpreadsheet,
} from '../sheets/spreadsheets.ts';
import {
  addSlide,
  createBlankPresentation,
  getPresentation,
  getPresentationTables,
  getPresentationText,
  getSlide,
  getSlideThumbnail,
  replacePresentationText,
} from '../slides/presentations.ts';
import { type GoogleTool, tool, writeAction } from './google-tool.ts';

type Tools<Id extends keyof typeof googleSubConnectors> = Record<
  keyof (typeof googleSubConnectors)[Id],
  GoogleTool
>;

const text = z.string().min(1);
const optionalText = text.optional();
const document = {
  document_id: optionalText,
  document_url: optionalText.describe('Instead of the id'),
  tab_id: optionalText,
};
const spreadsheet = {
  spreadsheet_id: optionalText,
  spreadsheet_url: optionalText.describe('Instead of the id'),
};
const presentation = {
  presentation_id: optionalText,
  presentation_url: optionalText.describe('Instead of the id'),
};
const { tab_id: _tab, ...wholeDocument } = document;
const source = {
  source_file: text.describe('An absolute path'),
  title: optionalText.describe('By default the name of the file'),
};
const range = text.describe("Such as 'Sheet name'!A1:D20");
const values = z
  .array(z.array(z.union([z.string(), z.number(), z.boolean(), z.null()])))
  .min(1)
  .describe('Rows of cells. A text such as "=SUM(A1:A9)" is a formula');
const slide_object_id = text.describe('The objectId of the slide, from slides_read');

export const docsTools: Tools<'google_docs'> = {
  docs_read: tool(
    'Returns the text of a Google document, page by page.',
    z.strictObject({
      ...wholeDocument,
      offset: z.number().int().min(0).optional().describe('The next_offset of the previous page'),
      include_body: z
        .boolean()
        .default(false)
        .describe('Adds the structure with styles and positions, which is long'),
    }),
    getDocument,
  ),
  docs_read_tables: tool(
    'Returns the tables of a Google document as rows of texts.',
    z.strictObject(document),
    getDocumentTables,
  ),
  docs_find_text: tool(
    'Finds the positions of a text in a Google document. Tables are not searched.',
    z.strictObject({
      ...document,
      text_to_find: text,
      instance: z.number().int().optional().describe('Returns only this match, counted from 1'),
    }),
    findGoogleDocumentTextRange,
  ),
  docs_get_paragraph: tool(
    'Returns the paragraph at a position in a Google document.',
    z.strictObject({ ...document, index_within: z.number().int().min(0) }),
    getDocumentParagraphRange,
  ),
  docs_create: tool(
    'Creates a Google document.',
    z.strictObject({ title: text, text: z.string().optional() }),
    createDocument,
  ),
  docs_import: tool(
    'Uploads a local document, such as a docx file, as a Google document.',
    z.strictObject(source),
    writeAction('drive.import_document'),
  ),
  docs_insert_text: tool(
    'Inserts text into a Google document, by default at the end.',
    z.strictObject({
      ...document,
      text,
      index: z.number().int().min(1).optional().describe('A position from docs_find_text'),
    }),
    insertDocumentText,
  ),
  docs_replace_text: tool(
    'Replaces every occurrence of a text in a Google document.',
    z.strictObject({ ...document, find: text, replace_with: z.string() }),
    replaceDocumentText,
  ),
};

export const sheetsTools: Tools<'google_sheets'> = {
  sheets_get_info: tool(
    'Returns the title and the sheets of a Google spreadsheet.',
    z.strictObject({
      ...spreadsheet,
      charts_only: z.boolean().optional().describe('Returns the charts instead of the sizes'),
      include_conditional_format_rules: z.boolean().optional(),
    }),
    getSpreadsheetMetadata,
  ),
  sheets_read: tool(
    'Returns the displayed values of a range, one row on each line.',
    z.strictObject({ ...spreadsheet, range }),
    readSpreadsheet,
  ),
  sheets_read_cells: tool(
    'Returns formulas, notes and links of the cells in some ranges.',
    z.strictObject({
      ...spreadsheet,
      ranges: z.array(range).min(1),
      cell_fields: optionalText.describe('A field mask of the Sheets API'),
    }),
    getSpreadsheetCells,
  ),
  sheets_create: tool(
    'Creates a Google spreadsheet.',
    z.strictObject({ title: text, values: values.optional() }),
    createSpreadsheet,
  ),
  sheets_import: tool(
    'Uploads a local table, such as an xlsx or csv file, as a Google spreadsheet.',
    z.strictObject(source),
    writeAction('drive.import_spreadsheet'),
  ),
  sheets_write: tool(
    'Writes cells, replacing what is there.',
    z.strictObject({ ...spreadsheet, range, values }),
    writeSpreadsheet,
  ),
  sheets_append: tool(
    'Adds rows below a table.',
    z.strictObject({ ...spreadsheet, range: range.describe('Any part of the table'), values }),
    appendToSpreadsheet,
  ),
  sheets_add_sheet: tool(
    'Adds an empty sheet to a Google spreadsheet.',
    z.strictObject({ ...spreadsheet, title: text }),
    addSheet,
  ),
  sheets_duplicate_sheet: tool(
    'Copies a sheet within its spreadsheet.',
    z.strictObject({
      ...spreadsheet,
      sheet_id: z.number().int().describe('The sheetId from sheets_get_info'),
      title: optionalText,
    }),
    writeAction('drive.duplicate_sheet'),
  ),
};

export const slidesTools: Tools<'google_slides'> = {
  slides_read: tool(
    'Returns the whole structure of a Google presentation. For its content, slides_read_text is shorter.',
    z.strictObject(presentation),
    getPresentation,
  ),
  slides_read_text: tool(
    'Returns the texts of a Google presentation, slide by slide.',
    z.strictObject(presentation),
    getPresentationText,
  ),
  slides_read_tables: tool(
    'Returns the tables of a Google presentation as rows of texts.',
    z.strictObject(presentation),
    getPresentationTables,
  ),
  slides_get_slide: tool(
    'Returns the structure of one slide.',
    z.strictObject({ ...presentation, slide_object_id }),
    getSlide,
  ),
  slides_get_thumbnail: tool(
    'Returns the address of a picture of a slide. It works for 30 minutes.',
    z.strictObject({
      ...presentation,
      slide_object_id,
      thumbnail_size: z.enum(['SMALL', 'MEDIUM', 'LARGE']).optional(),
    }),
    getSlideThumbnail,
  ),
  slides_create: tool(
    'Creates a Google presentation, empty or as a copy of a template.',
    z.strictObject({
      title: optionalText,
      template_presentation_id: optionalText,
      template_presentation_url: optionalText.describe('Instead of the id'),
    }),
    (google, input) => {
      const hasTemplate = input.template_presentation_id ?? input.template_presentation_url;
      return hasTemplate
        ? writeAction('drive.create_presentation')(google, input)
        : createBlankPresentation(google, input);
    },
  ),
  slides_import: tool(
    'Uploads a local presentation, such as a pptx file, as a Google presentation.',
    z.strictObject(source),
    writeAction('drive.import_presentation'),
  ),
  slides_add_slide: tool(
    'Adds a slide with a title and a text at the end.',
    z.strictObject({ ...presentation, title: text, body: optionalText }),
    addSlide,
  ),
  slides_replace_text: tool(
    'Replaces every occurrence of a text in a Google presentation.',
    z.strictObject({ ...presentation, find: text, replace_with: z.string() }),
    replacePresentationText,
  ),
};
