import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import type { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';

const maxNames = 200;
/** Quotes and backslashes can lie anywhere in a path. */
const quoting = /["']|\\(?=[^\w/\\])/g;
const homeFolder = /\$HOME\b|\$\{HOME\}|(?<![^\s=:])~(?=[\s/]|$)/g;

/**
 * Returns the real paths that the text of a command names. Its programs can open others, so this only finds what a
 * command says openly.
 */
export async function findNamedFiles(
  command: string,
  directory: string,
  files: FileAccess,
): Promise<string[]> {
  const text = command.replaceAll(quoting, '').replaceAll(homeFolder, homedir());
  const list = (pattern: RegExp): string[] =>
    Array.from(text.matchAll(pattern), ([, word = '']) => word);
  const folders = list(/\bcd\s+([^\s;|&()]+)/g).map((folder) => path.resolve(directory, folder));
  const written = list(/>\s*([^\s;|&<>()]+)/g);
  const words = new Set(list(/([^\s`;|&<>()=,]+)/g).filter((word) => /^\.|[/\\]/.test(word)));
  const named = [...words, ...written].slice(0, maxNames).flatMap((word) =>
    [directory, ...folders]
      .map((folder) => path.resolve(folder, word))
      // Other words with a dot or a slash, such as patterns, name no file.
      .filter((file) => path.isAbsolute(word) || written.includes(word) || existsSync(file)),
  );
  const resolved = Array.from(new Set(named), (file) => files.resolve(file).catch(() => []));
  return (await Promise.all(resolved)).flat();
}
