import { existsSync } from 'node:fs';
import path from 'node:path';
import type { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { expandHome } from './named-files.ts';
import { readShellScript } from './shell-commands/read-script.ts';
import type { ShellWord, SimpleCommand } from './shell-commands/shell-command.ts';
import { programName } from './shell-commands/started-commands.ts';
import { isDevice, writesFile } from './shell-commands/writes-file.ts';

/** These programs change everything that they name. */
const changers = new Set(['mkdir', 'mv', 'tee', 'touch']);
/** These programs change only what they name last, after at least one other file. */
const copiers = new Set(['cp', 'install', 'ln', 'rsync']);

/**
 * Returns the real paths that a command needs to write to, as far as its words say so. Only what exists can be opened to
 * it, so this is the folder for a file that is created or moved. Relative paths are left out: they seldom lead outside.
 */
export async function findChangedPlaces(command: string, files: FileAccess): Promise<string[]> {
  const { commands = [] } = readShellScript(command) ?? {};
  const places = commands.flatMap(listPlaces);
  return [...new Set(await Promise.all(places.map((place) => files.resolve(place))))];
}

function listPlaces({ words, redirections }: SimpleCommand): string[] {
  const program = programName(words[0]?.value ?? '');
  const operands = words.slice(1).filter(({ value }) => !value.startsWith('-'));
  const target = copiers.has(program) ? operands.slice(1).slice(-1) : [];
  const changed = changers.has(program) ? operands : target;
  const written = redirections.filter(writesFile).map(({ target }) => target);
  return [...changed, ...written].flatMap((word) => {
    const file = readAbsolutePath(word);
    if (file === undefined || isDevice(file)) return [];
    const isMoved = program === 'mv' && word !== operands.at(-1);
    return findExisting(isMoved ? path.dirname(file) : file);
  });
}

function readAbsolutePath({ value, dynamic }: ShellWord): string | undefined {
  const file = dynamic ? expandHome(value) : value;
  const isKnown = !dynamic || !/[$`]/.test(file);
  return isKnown && path.isAbsolute(file) ? file : undefined;
}

function findExisting(file: string): string {
  return existsSync(file) ? file : findExisting(path.dirname(file));
}
