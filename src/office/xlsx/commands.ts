import { type Command, createCommand, editCommand, parseJson } from '../common/command-line.ts';
import { parseAccent } from '../common/theme.ts';
import { OfficePackage } from '../ooxml/office-package.ts';
import { createWorkbook, workbookSchema } from './create.ts';
import { editWorkbook, operationSchema } from './edit.ts';
import { readWorkbook } from './read.ts';
import { Workbook } from './workbook.ts';

export const commands: Record<string, Command> = {
  read: {
    usage: 'FILE [--sheet NAME] [--rows 1-200] [--formulas]',
    run: ({ file, options, flags }) =>
      readWorkbook(
        new Workbook(OfficePackage.open(file), { isReadOnly: true, only: options.sheet }),
        {
          ...options,
          showsFormulas: flags.has('formulas'),
        },
      ),
  },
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
