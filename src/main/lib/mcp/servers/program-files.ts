import { existsSync, realpathSync, statSync } from 'node:fs';
import path from 'node:path';
import type { CallToolResult } from '@modelcontextprotocol/client';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { ProgramServerConfig } from '#shared/mcp/server-config.ts';

/** Bounds the file system checks that one tool result can cause. */
const maxCandidates = 200;
/** Splitting megabytes would hold up the whole application. */
const maxScannedLength = 200_000;
/** Text is split into path candidates at white space, quotes, brackets and punctuation. */
const wordSeparator = /[\s"'`()[\]<>,;=]+/;
const quotedText = /["'`(]([^"'`()\n]{1,255})["'`)]/g;
/** The file system's clock runs a little behind. */
const clockToleranceMs = 20;

/**
 * Makes the command and arguments absolute where they name files relative to the home directory, which is what
 * users mean by them. A bare word is left alone, because it is more likely a program or a subcommand. A variable such
 * as "./notes.txt" names a file in the working directory.
 */
export function resolveProgramPaths(
  config: ProgramServerConfig,
  { home, workingDirectory }: { home: string; workingDirectory: string },
): ProgramServerConfig {
  const resolve = (text: string, pathMarker: RegExp): string => {
    if (path.isAbsolute(text) || !pathMarker.test(text)) return text;
    const file = path.resolve(home, text);
    return existsSync(file) ? file : text;
  };
  const command = resolve(config.command, /[/\\]/);
  const args = config.args?.map((argument) => resolve(argument, /[./\\]/));
  // Some programs would look for the file beside their own code, where the next version replaces it.
  const env = Object.entries(config.env ?? {}).map(([name, value]) => [
    name,
    value.startsWith('./') ? path.resolve(workingDirectory, value) : value,
  ]);
  return { ...config, command, args, env: Object.fromEntries(env) };
}

/** Returns the directories that the arguments name, resolving relative ones against `home`. */
export function listArgumentDirectories(
  { args = [] }: ProgramServerConfig,
  home: string,
): string[] {
  return args
    .filter((argument) => argument !== '')
    .map((argument) => path.resolve(home, argument.replace(/^~(?=$|[/\\])/, '.')))
    .filter((directory) => readStats(directory)?.isDirectory());
}

interface NamedFile {
  /** As the result names it, relative to the server's working directory. */
  name: string;
  file: string;
}

/** Returns the files in the server's working directory that a result names. */
export function findNamedFiles(result: CallToolResult, workingDirectory: string): NamedFile[] {
  const text = result.content
    .map((block) => (block.type === 'text' ? block.text : ''))
    .join('\n')
    .slice(0, maxScannedLength);
  const quoted = Array.from(text.matchAll(quotedText), ([, content]) => content!);
  const words = text.split(wordSeparator).map((word) => word.replace(/[.:!?]$/, ''));
  const names = Array.from(new Set([...quoted, ...words]))
    .filter((name) => name.length < 256 && /\.\w{1,8}$/.test(name) && !path.isAbsolute(name))
    .slice(0, maxCandidates);
  return names.flatMap((name) => {
    const file = path.resolve(workingDirectory, name);
    return isOwnFile(file, workingDirectory) ? [{ name, file }] : [];
  });
}

/** Appends the files' absolute paths. The agent would otherwise look for them in the task's folder. */
export function appendAbsolutePaths(
  result: CallToolResult,
  files: readonly NamedFile[],
): CallToolResult {
  if (files.length === 0) return result;
  const text = files.map(({ name, file }) => `${name} is at ${file}`).join('\n');
  return { ...result, content: [...result.content, { type: 'text', text }] };
}

/** Returns whether a file has been written since. A server can name files that it has made for other conversations. */
export function isWrittenSince(file: string, time: number): boolean {
  const stats = readStats(file);
  // A program can set every time of a file but this one.
  return stats !== undefined && stats.ctimeMs >= time - clockToleranceMs;
}

function isOwnFile(file: string, workingDirectory: string): boolean {
  if (!readStats(file)?.isFile()) return false;
  return isPathInside(realpathSync(workingDirectory), realpathSync(file));
}

/** Returns undefined for text that is not the path of an accessible file. */
function readStats(file: string) {
  try {
    return statSync(file, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}
