import { stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { BoundedText } from './bounded-text.ts';
import type { FileAccess } from './file-access.ts';
import { runProcess } from './shell-command.ts';
import { type Tool, type ToolCall, ToolError, defineTool } from './tool.ts';

const maxFiles = 200;
const defaultLines = 250;

export function searchTools(files: FileAccess): Tool[] {
  const directory = z
    .string()
    .optional()
    .describe('Where to search; the working directory if left out');
  const guard = (input: { path?: string }) => files.guardReading(input.path ?? '.');

  const glob = defineTool({
    name: 'Glob',
    description: 'Finds files by a pattern such as "**/*.docx", the newest first.',
    input: z.object({ pattern: z.string().min(1), path: directory }),
    isParallel: true,
    guard,
    run: async ({ pattern, path: place = '.' }, call) => {
      const args = [
        '--files',
        '--hidden',
        '--glob',
        '!.git',
        '--glob',
        pattern,
        '--sortr',
        'modified',
      ];
      const found = await search(args, place, files, call);
      return { content: firstOf(found, maxFiles) || 'No files found.' };
    },
  });

  const grep = defineTool({
    name: 'Grep',
    description: 'Searches the text of files with a regular expression.',
    input: z.object({
      pattern: z.string().min(1),
      path: directory,
      glob: z.string().optional().describe('Only files that match, such as "*.md"'),
      output_mode: z
        .enum(['files_with_matches', 'content', 'count'])
        .optional()
        .describe('The names of the files (default), the lines, or how many lines'),
      ignore_case: z.boolean().optional(),
      context: z.number().int().min(0).max(50).optional().describe('Lines around each match'),
      multiline: z.boolean().optional().describe('Lets the expression span lines'),
      head_limit: z.number().int().positive().optional().describe('Lines of the answer'),
    }),
    isParallel: true,
    guard,
    run: async (input, call) => {
      const { pattern, path: place = '.', output_mode: mode = 'files_with_matches' } = input;
      const args = ['--hidden', '--glob', '!.git', '--max-columns', '500', '--max-columns-preview'];
      if (mode === 'files_with_matches') args.push('--files-with-matches', '--sortr', 'modified');
      if (mode === 'count') args.push('--count', '--with-filename');
      if (mode === 'content') {
        args.push('--line-number', '--with-filename', '--context', String(input.context ?? 0));
      }
      if (input.ignore_case) args.push('--ignore-case');
      if (input.multiline) args.push('--multiline', '--multiline-dotall');
      if (input.glob) args.push('--glob', input.glob);
      args.push('--regexp', pattern);
      const found = await search(args, place, files, call);
      return { content: firstOf(found, input.head_limit ?? defaultLines) || 'No matches.' };
    },
  });
  return [glob, grep];
}

/** Runs ripgrep inside the searched directory, because glob patterns are relative to it. */
async function search(
  options: string[],
  place: string,
  files: FileAccess,
  call: ToolCall,
): Promise<string> {
  const { signal } = call;
  const target = await files.resolveGuarded(place, 'read', call);
  // The last glob that matches decides, so the agent's own cannot bring a hidden path back.
  const args = [...options, ...files.listHiddenBelow(target).flatMap(toExclusion)];
  // The package throws on import if its binary is missing, so it is imported at first use.
  const { rgPath } = await import('@vscode/ripgrep');
  const isDirectory = (await stat(target)).isDirectory();
  const cwd = isDirectory ? target : path.dirname(target);
  const output = new BoundedText();
  const { exitCode } = await runProcess(
    rgPath,
    ['--no-config', '--no-ignore-parent', ...args, '--', isDirectory ? '.' : path.basename(target)],
    { cwd, signal, onOutput: (text) => output.add(text) },
  );
  signal.throwIfAborted();
  const text = String(output).trimEnd();
  // Exit code 1 means no match. Code 2 means an error, which may concern only one of many files.
  if (exitCode === 2 && text.startsWith('rg: ')) throw new ToolError(text);
  return text.replaceAll(/^(?:\.\/)?(?=.)(?!--$)/gm, () => cwd + path.sep);
}

function toExclusion(relativePath: string): string[] {
  const literal = relativePath.replaceAll(path.sep, '/').replaceAll(/[\\*?[\]{}\s]/g, '\\$&');
  return ['--glob', `!/${literal}`];
}

function firstOf(text: string, limit: number): string {
  const lines = text.split('\n');
  if (lines.length <= limit) return text;
  return `${lines.slice(0, limit).join('\n')}\n[${lines.length - limit} more lines]`;
}
