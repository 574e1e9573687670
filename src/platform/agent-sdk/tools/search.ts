import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { isDocument } from '#platform/reader-process/document-texts.ts';
import { assertUnmoved, withPinnedPath } from '#platform/system/judged-path.ts';
import { BoundedText } from './bounded-text.ts';
import { searchDocuments } from './document-search.ts';
import type { FileAccess } from './file-access.ts';
import { runProcess } from './shell-command.ts';
import { type Tool, type ToolCall, defineTool } from './tool.ts';

const maxFiles = 200;
const defaultLines = 250;
/** Ripgrep keeps each line of a ".gitignore" in memory, and a repository can bring a link from there to "/dev/zero". */
const limitMemory = 'ulimit -d 1000000 2>/dev/null; exec "$0" "$@"';

export function searchTools(files: FileAccess): Tool[] {
  const directory = z
    .string()
    .optional()
    .describe('Where to search; the working directory if left out, to which it may be relative');
  const guard = (input: { path?: string }) => files.guardReading(input.path ?? '.');

  const glob = defineTool({
    name: 'Glob',
    description:
      'Finds files by a pattern such as "**/*.docx", the newest first. If only folders match, it lists their files.',
    input: z
      .object({ pattern: z.string().min(1).default('*'), path: directory })
      .transform((input) => toPlace(input.pattern, input.path)),
    isParallel: true,
    guard,
    run: async ({ pattern, path: place = '.' }, call) => {
      const options = ['--files', '--hidden', '--sortr', 'modified', '--glob', '!.git'];
      // Among them are the application's own folders, such as the copies of attached files.
      const hidden = /(?:^|\/)\.[^./]/.test(pattern) ? [] : ['--glob', '!.*'];
      const list = (globs: string[]): Promise<string> =>
        search([...options, ...globs, ...hidden], place, files, call);
      const found = await tryGlob(
        pattern,
        async (tried) => (await list(toGlobs(tried))) || list(toGlobs(toContent(tried))),
      );
      const shown = await files.shortenPaths(firstOf(found, maxFiles));
      return { content: shown || describeMissing(pattern, await files.resolve(place)) };
    },
  });

  const grep = defineTool({
    name: 'Grep',
    description:
      'Searches the text of files with a regular expression, also in Word, Excel, PowerPoint and PDF files.',
    input: z
      .object({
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
      })
      .transform((input) => {
        if (!input.glob) return input;
        const { pattern: glob, path: place } = toPlace(input.glob, input.path);
        return { ...input, glob, path: place };
      }),
    isParallel: true,
    guard,
    run: async (input, call) => {
      const { pattern, path: place = '.', output_mode: mode = 'files_with_matches' } = input;
      const limit = input.head_limit ?? defaultLines;
      const args = ['--hidden', '--glob', '!.git', '--max-columns', '500', '--max-columns-preview'];
      // Without "--crlf", "$" matches nowhere in a file from Windows. With it, "\r" is an error.
      if (!/\\r|\r/.test(pattern)) args.push('--crlf');
      args.push('--regexp', pattern);
      if (mode === 'files_with_matches') args.push('--files-with-matches', '--sortr', 'modified');
      if (mode === 'count') args.push('--count', '--with-filename');
      if (mode === 'content') {
        args.push('--line-number', '--with-filename', '--context', String(input.context ?? 0));
      }
      if (input.ignore_case) args.push('--ignore-case');
      if (input.multiline) args.push('--multiline', '--multiline-dotall');
      const find = async (globs: string[]): Promise<string> => {
        const options = [...args, ...globs];
        const [texts, documents] = await Promise.all([
          search([...options, ...withoutDocuments], place, files, call),
          listDocuments(globs, place, files, call),
        ]);
        if (documents.length === 0) return texts;
        const { found, notes } = await searchDocuments(
          options,
          { documents, limit },
          files.documents,
          call,
        );
        unread = notes;
        return [found, texts].filter(Boolean).join('\n');
      };
      let unread = '';
      const found = await (input.glob
        ? tryGlob(input.glob, (tried) => find(toGlobs(tried)))
        : find([]));
      const shown = withoutFile(firstOf(found, limit), await files.resolve(place));
      return { content: (await files.shortenPaths(shown || 'No matches.')) + unread };
    },
  });
  return [glob, grep];
}

/** Leaves out the path of the searched file, which would precede each of its lines. */
function withoutFile(found: string, file: string): string {
  const isOfFile = (line: string): boolean => /^[:-]\d/.test(line.slice(file.length));
  return found
    .split('\n')
    .map((line) => (line.startsWith(file) && isOfFile(line) ? line.slice(file.length + 1) : line))
    .join('\n');
}

/**
 * Moves the directories of a pattern such as "/home/ann/*.md" or "../*.md" into the path. Ripgrep matches patterns
 * only below the searched directory, so it would find nothing. A leading slash ties the rest to that directory if there
 * is no such place on the disk, and in a pattern such as "/*", which must not search the whole disk.
 */
function toPlace(glob: string, place?: string): { pattern: string; path?: string } {
  const pattern = glob.replaceAll(path.sep, '/');
  if (!path.isAbsolute(pattern) && !/^(?:~|\.\.?)\//.test(pattern)) return { pattern, path: place };
  const start = /^[^*?{]*\//.exec(pattern)?.[0] ?? '/';
  const isTied = start === '/' || (path.isAbsolute(start) && !existsSync(start));
  if (isTied) return { pattern, path: place };
  return {
    pattern: `/${pattern.slice(start.length) || '**'}`,
    path: start.startsWith('.') ? path.join(place ?? '.', start) : start,
  };
}

/** Tells an empty folder from one that the agent expects in the wrong place. */
function describeMissing(pattern: string, place: string): string {
  const folder = /^[^*?{]*(?=\/)/.exec(pattern)?.[0] ?? '';
  if (existsSync(path.join(place, folder))) return 'No files found.';
  return `There is no folder ${folder} in ${place}.`;
}

/** Returns the pattern of the files in the folders that match, because ripgrep lists no folders. */
function toContent(pattern: string): string {
  const folder = pattern.replace(/\/$/, '');
  return `${folder.includes('/') ? '' : '**/'}${folder}/**`;
}

/** Programs on macOS store "Ü" as "U" and an accent. Models write one character. */
function toGlobs(pattern: string): string[] {
  const forms = new Set([pattern.normalize('NFC'), pattern.normalize('NFD')]);
  return Array.from(forms).flatMap((form) => ['--glob', form]);
}

/**
 * Takes brackets for a part of a name, such as "Offer [2026-01].docx", before it takes them for a choice of letters,
 * which is rarer and an error for that name.
 */
async function tryGlob(glob: string, find: (glob: string) => Promise<string>): Promise<string> {
  const literal = glob.replaceAll(/(?<!\\)[[\]]/g, '\\$&');
  // An exclusion that names no file would find everything.
  if (literal === glob || glob.startsWith('!')) return find(glob);
  // The second search meets the same failure, if it is one.
  return (await find(literal).catch(() => '')) || find(glob);
}

/** Runs ripgrep inside the searched directory, because glob patterns are relative to it. */
async function search(
  options: string[],
  directory: string,
  files: FileAccess,
  call: ToolCall,
): Promise<string> {
  const { signal } = call;
  const target = await files.resolveGuarded(directory, 'read', call);
  // The last glob that matches decides, so the agent's own cannot bring a hidden path back.
  // "--iglob" would count after all others, so this option lets every glob ignore upper and lower case.
  const exclusions = files.listHiddenBelow(target).flatMap(toExclusion);
  const args = ['--glob-case-insensitive', ...options, ...exclusions];
  // The package throws on import if its binary is missing, so it is imported at first use.
  const { rgPath } = await import('@vscode/ripgrep');
  const isDirectory = (await stat(target)).isDirectory();
  const cwd = isDirectory ? target : await assertUnmoved(path.dirname(target));
  const output = new BoundedText();
  const place = isDirectory ? '.' : path.basename(target);
  const command = [rgPath, '--no-config', '--no-ignore-parent', ...args, '--', place];
  // Windows has neither such files nor the limit.
  if (process.platform !== 'win32') command.unshift('/bin/sh', '-c', limitMemory);
  const [program = '', ...rest] = command;
  const { exitCode } = await withPinnedPath(cwd, (pinned) =>
    runProcess(program, rest, {
      cwd: pinned,
      signal: AbortSignal.any([signal, AbortSignal.timeout(files.searchLimitMs)]),
      onOutput: (text) => output.add(text),
    }),
  );
  signal.throwIfAborted();
  if (exitCode === null) {
    throw new Error(
      'The search took too much time or memory. Search fewer files, and look for a damaged .gitignore or .ignore',
    );
  }
  const text = String(output).trimEnd();
  // Exit code 1 means no match. Code 2 means an error, which may concern only one of many files.
  if (exitCode === 2 && text.startsWith('rg: ')) throw new Error(text);
  return text.replaceAll(/^(?:\.[\\/])?(?=.)(?!--$)/gm, () => cwd + path.sep);
}

/** Their raw bytes may match by chance. */
const withoutDocuments = ['--glob', '!*.{docx,xlsx,pptx,pdf}'];

/** Returns the real paths of the documents that the globs leave, the newest first. */
async function listDocuments(
  globs: string[],
  place: string,
  files: FileAccess,
  call: ToolCall,
): Promise<string[]> {
  const wanted = globs.length > 0 ? globs : ['--glob', '*.{docx,xlsx,pptx,pdf}'];
  const options = ['--files', '--hidden', '--sortr', 'modified', '--glob', '!.git', ...wanted];
  return (await search(options, place, files, call)).split('\n').filter(isDocument);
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
