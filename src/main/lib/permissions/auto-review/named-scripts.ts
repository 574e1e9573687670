import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { findStartedCommands, programName } from '../shell-commands/started-commands.ts';
import type { CommandPlace } from './harmless-command.ts';

const scriptName = /\.(?:bat|[cm]?[jt]s|php|pl|ps1|py|r|rb|sh|sql)$/i;
const maxScripts = 8;
/** A longer script makes the action too long for a review, so that the user is asked. */
const maxScriptBytes = 100_000;

/** Returns the text of the task's scripts that a command names, by path, because the command alone does not say what they do. */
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
  const names = commands.flatMap(({ words }) => words.map(({ value }) => value));
  const candidates = names
    .filter((name) => scriptName.test(name))
    .flatMap((name) => folders.map((folder) => path.resolve(folder, name)));
  const scripts: Record<string, string> = {};
  for (const candidate of new Set(candidates)) {
    if (Object.keys(scripts).length === maxScripts) break;
    const file = await new FileAccess(directory).resolve(candidate).catch(() => undefined);
    if (!file || !isPathInside(taskFolder, file)) continue;
    const stats = await stat(file).catch(() => undefined);
    if (!stats?.isFile() || stats.size > maxScriptBytes) continue;
    scripts[path.relative(taskFolder, file)] = await readFile(file, 'utf8');
  }
  return scripts;
}
