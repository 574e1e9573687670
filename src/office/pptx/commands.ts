import { type Command, createCommand, editCommand } from '../common/command-line.ts';
import { parseMarkdown } from '../common/markdown.ts';
import { renderCommand } from '../common/render.ts';
import { parseAccent } from '../common/theme.ts';
import { createPresentation } from './create.ts';
import { editPresentation, operationSchema } from './edit.ts';
import { Presentation } from './presentation.ts';
import { readPresentation } from './read.ts';

export const commands: Record<string, Command> = {
  read: {
    usage: 'FILE [--slides 1-10]',
    run: ({ file, options }) => readPresentation(file, options.slides),
  },
  render: renderCommand((file) => new Presentation(file)),
  create: createCommand(
    '.pptx',
    'FILE [--footer TEXT] [--accent RRGGBB] < slides.md',
    async ({ options, readInput }) =>
      createPresentation(
        await parseMarkdown(await readInput()),
        parseAccent(options.accent),
        options.footer,
      ),
  ),
  edit: editCommand(operationSchema, editPresentation),
};
