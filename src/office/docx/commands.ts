import { type Command, createCommand, editCommand } from '../common/command-line.ts';
import { parseMarkdown } from '../common/markdown.ts';
import { renderCommand } from '../common/render.ts';
import { parseAccent, parsePaper } from '../common/theme.ts';
import { createDocument } from './create.ts';
import { editDocument, operationSchema } from './edit.ts';
import { readDocument } from './read.ts';
import { openDocument } from './word-document.ts';

export const commands: Record<string, Command> = {
  read: {
    usage: 'FILE [--blocks 1-40]',
    run: ({ file, options }) => readDocument(file, options.blocks),
  },
  render: renderCommand(openDocument),
  create: createCommand(
    '.docx',
    'FILE [--header TEXT] [--accent RRGGBB] [--paper a4|letter] [--landscape] < content.md',
    async ({ options, flags, readInput }) => {
      const archive = await createDocument(await parseMarkdown(await readInput()), {
        header: options.header,
        accent: parseAccent(options.accent),
        paper: parsePaper(options.paper),
        isLandscape: flags.has('landscape'),
      });
      return { content: archive.save() };
    },
  ),
  edit: editCommand(
    operationSchema,
    (file, operations, { track }) => editDocument(file, operations, track),
    '[--track AUTHOR]',
  ),
};
