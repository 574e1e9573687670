import { type Command, createCommand, editCommand, parseJson } from '../common/command-line.ts';
import { renderCommand } from '../common/render.ts';
import { parseAccent } from '../common/theme.ts';
import { OfficePackage } from '../ooxml/office-package.ts';
import { calculateCsvFormulas, calculateFormulas } from './calculate.ts';
import { createWorkbook, workbookSchema } from './create.ts';
import { editWorkbook, operationSchema } from './edit.ts';
import { readCsvRows, readWorkbook } from './read.ts';
import { Workbook } from './workbook.ts';

const isCsv = (file: string) => /\.(?:csv|tsv|txt)$/i.test(file);
const openForReading = (file: string, only?: string) =>
  new Workbook(OfficePackage.open(file), { isReadOnly: true, only });

export const commands: Record<string, Command> = {
  read: {
    usage: 'FILE [--sheet NAME] [--rows 1-200] [--formulas] [--json]',
    run({ file, options, flags }) {
      const selection = {
        ...options,
        showsFormulas: flags.has('formulas'),
        isJson: flags.has('json'),
      };
      return isCsv(file)
        ? readCsvRows(file, selection)
        : readWorkbook(openForReading(file, options.sheet), selection);
    },
  },
  calculate: {
    usage: 'FILE [--sheet NAME] < formulas.txt',
    async run({ file, options, readInput }) {
      const formulas = await readInput();
      return isCsv(file)
        ? calculateCsvFormulas(file, formulas)
        : calculateFormulas(openForReading(file), formulas, options.sheet);
    },
  },
  render: renderCommand(
    openForReading,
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
