import { type Command, createCommand, editCommand, parseJson } from '../common/command-line.ts';
import { renderCommand } from '../common/render.ts';
import { parseAccent } from '../common/theme.ts';
import { OfficePackage } from '../ooxml/office-package.ts';
import { createWorkbook, workbookSchema } from './create.ts';
import { editWorkbook, operationSchema } from './edit.ts';
import { readCsvRows, readWorkbook } from './read.ts';
import { Workbook } from './workbook.ts';

export const commands: Record<string, Command> = {
  read: {
    usage: 'FILE [--sheet NAME] [--rows 1-200] [--formulas]',
    run: ({ file, options, flags }) =>
      /\.(?:csv|tsv|txt)$/i.test(file)
        ? readCsvRows(file, options.rows)
        : readWorkbook(
            new Workbook(OfficePackage.open(file), { isReadOnly: true, only: options.sheet }),
            { ...options, showsFormulas: flags.has('formulas') },
          ),
  },
  render: renderCommand(
    (file) => new Workbook(OfficePackage.open(file), { isReadOnly: true }),
    // One page for each sheet, however it would be printed.
    'pdf:calc_pdf_Export:{"SinglePageSheets":{"type":"boolean","value":"true"}}',
  ),
  create: createCommand(
    '.xlsx',
    'FILE [--accent RRGGBB] < workbook.json',
    async ({ options, readInput }) =>
      createWorkbook(
        parseJson(await readInput(), workbookSchema).sheets,
        parseAccent(options.accent),
      ),
  ),
  edit: editCommand(operationSchema, (file, operations) =>
    editWorkbook(new Workbook(OfficePackage.open(file)), operations),
  ),
};
