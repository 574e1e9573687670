import { type Command, createCommand, editCommand } from '../common/command-line.ts';
import { parseMarkdown } from '../common/markdown.ts';
import { parseAccent, parsePaper } from '../common/theme.ts';
import { createPdf } from './create.ts';
import { editPdf, mergePdfs, operationSchema } from './edit.ts';
import { readPdf, renderPdf } from './read.ts';

export const commands: Record<string, Command> = {
  read: { usage: 'FILE [--pages 1,3-5]', run: ({ file, options }) => readPdf(file, options.pages) },
  render: {
    usage: 'FILE [--pages 1,3-5] [--to FOLDER]',
    run: ({ file, options }) => renderPdf(file, options.pages, options.to),
  },
  create: createCommand(
    '.pdf',
    'FILE [--header TEXT] [--accent RRGGBB] [--paper a4|letter] [--landscape] [--font FILE] < content.md',
    async ({ options, flags, readInput }) => {
      const [width, height] = parsePaper(options.paper);
      return createPdf(await parseMarkdown(await readInput()), {
        size: flags.has('landscape') ? [height, width] : [width, height],
        accent: parseAccent(options.accent),
        header: options.header,
        fontFile: options.font,
      });
    },
  ),
  merge: createCommand('.pdf', 'NEW_FILE SOURCE[:PAGES]...', ({ rest }) => mergePdfs(rest)),
  edit: editCommand(operationSchema, editPdf),
};
