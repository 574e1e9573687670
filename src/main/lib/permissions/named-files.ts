import { existsSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import type { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { readShellScript } from './shell-commands/read-script.ts';

/** Together, these bound how often the disk is asked. */
const maxWords = 2000;
const maxFolders = 20;
/** Quotes and backslashes can lie anywhere in a path. */
const quoting = /["']|\\(?=[^\w/\\])/g;
/** Without a folder, "cd" goes home. */
const move = /\b(?:cd|pushd)\b(?:[^\S\n]+-\S*)*(?:[^\S\n]+([^\s;|&()]+))?/g;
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
  const folders = findFolders(
    list(move).map((folder) => folder || homedir()),
    directory,
  );
  const written = list(/>\s*([^\s;|&<>()]+)/g);
  const { commands = [] } = readShellScript(command) ?? {};
  const args = commands.flatMap((call) => call.words.map(({ value }) => value));
  const pieces = list(/([^\s`;|&<>()=,]+)/g);
  const words = new Set([...written, ...[...args, ...pieces].slice(0, maxWords)]);
  const named = Array.from(words).flatMap((word) =>
    folders
      .map((folder) => path.resolve(folder, word))
      // Most other words name no file.
      .filter((file) => path.isAbsolute(word) || written.includes(word) || existsSync(file)),
  );
  const resolved = Array.from(new Set(named), (file) => files.resolve(file).catch(() => []));
  return (await Promise.all(resolved)).flat();
}

/** Puts the home folder in the place of what stands for it at the start of a word, as the shell does. */
export function expandHome(word: string, home = homedir()): string {
  return word.replace(/^(?:~|\$HOME|\$\{HOME\})(?=\/|$)/, () => home);
}

/** Returns every folder in which a command may work that moves to some of these folders, one after the other. */
export function findFolders(names: readonly string[], directory: string): string[] {
  let folders = [directory];
  for (const name of names.slice(0, maxWords)) {
    if (folders.length >= maxFolders) break;
    const next = folders.map((place) => path.resolve(place, name)).filter(isDirectory);
    folders = [...new Set([...folders, ...next])];
  }
  return folders;
}

function isDirectory(file: string): boolean {
  return statSync(file, { throwIfNoEntry: false })?.isDirectory() === true;
}
