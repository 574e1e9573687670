import { open, stat } from 'node:fs/promises';
import path from 'node:path';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import {
  findStartedCommands,
  programName,
  type StartedCommand,
} from './shell-commands/started-commands.ts';
import type { ShellWord } from './shell-commands/shell-command.ts';

export interface CommandPlace {
  directory: string;
  /** The task's folder. */
  taskFolder: string;
}

export const scriptName = /\.(?:bat|[cm]?[jt]s|php|pl|ps1|py|r|rb|sh|sql)$/i;
/** Their first operand is a script, whatever its name is. */
const interpreter =
  /^(?:\.|source|(?:ba|c|da|fi|k|tc|z)?sh|bun|deno|node|perl|php|python[\d.]*|r|rscript|ruby)$/;
/** More is too long for a review, and is not read. */
const maxLength = 100_000;

/**
 * Returns the text of the task's scripts and programs that a command names, by path, because the command alone does not say
 * what they do. It leaves none out unless the others are already too long for a review.
 */
export async function readNamedScripts(
  command: string,
  { directory, taskFolder }: CommandPlace,
): Promise<Record<string, string>> {
  const { commands } = findStartedCommands(command);
  const moves = commands.filter(({ words }) => programName(words[0]!.value) === 'cd');
  const folders = [
    directory,
    ...moves.map(({ words }) => path.resolve(directory, words[1]?.value ?? '')),
  ];
  const toPaths = (words: readonly ShellWord[]): string[] =>
    words.flatMap(({ value }) => folders.map((folder) => path.resolve(folder, value)));
  const named = new Set(toPaths(commands.flatMap(listScripts)));
  const programs = toPaths(commands.flatMap(({ programs }) => programs));
  const scripts: Record<string, string> = {};
  let length = 0;
  for (const candidate of new Set([...named, ...programs])) {
    if (length >= maxLength) break;
    const file = await new FileAccess(directory).resolve(candidate).catch(() => undefined);
    if (!file || !isPathInside(taskFolder, file)) continue;
    const stats = await stat(file).catch(() => undefined);
    // Behind a launcher such as "timeout", a program and its data look the same.
    const isExecutable = ((stats?.mode ?? 0) & 0o111) !== 0;
    if (!stats?.isFile() || !(isExecutable || named.has(candidate))) continue;
    const text = await readStart(file);
    scripts[path.relative(taskFolder, file)] = text;
    length += text.length;
  }
  return scripts;
}

/** Returns whether `readNamedScripts` may have left something out. */
export function areScriptsCut(scripts: Readonly<Record<string, string>>): boolean {
  return Buffer.byteLength(Object.values(scripts).join('')) >= maxLength;
}

function listScripts({ words, programs }: StartedCommand): ShellWord[] {
  const interpreted = programs
    .filter(({ value }) => interpreter.test(programName(value)))
    .flatMap((program) => {
      const operands = words.slice(words.indexOf(program) + 1);
      return operands.find(({ value }) => !value.startsWith('-')) ?? [];
    });
  return [...interpreted, ...words.filter(({ value }) => scriptName.test(value))];
}

async function readStart(file: string): Promise<string> {
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(maxLength) });
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await handle.close();
  }
}
