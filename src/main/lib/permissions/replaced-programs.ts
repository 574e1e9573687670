import { existsSync } from 'node:fs';
import path from 'node:path';
import { findExecutables } from './policy/executables.ts';

/** The variables that an agent's earlier commands have exported. Its next ones start with them. */
export type ExportedVariables = ReadonlyMap<string, string>;

/** Programs only show these, or do not read them at all. */
const shownVariable = /^(?:OLDPWD|PS1|VIRTUAL_ENV|VIRTUAL_ENV_PROMPT)$/;
/** These change how programs write their output, unless the value names a file. */
const formatVariable =
  /^(?:CI|CLICOLOR|COLUMNS|FORCE_COLOR|LANG|LANGUAGE|LC_[A-Z]+|LINES|NODE_ENV|NO_COLOR|PYTHONUNBUFFERED|PYTHONUTF8|TZ)$/;
const plainValue = /^(?:[\w.@:+-]*|[A-Z]\w+(?:\/[\w+-]+)+)$/;

/**
 * Returns whether every program does the same with the variable as without it. Most others can make one load a file: bash
 * itself loads a library that GCONV_PATH names, whatever the command is.
 */
export function isHarmlessVariable(name: string, value: string): boolean {
  return shownVariable.test(name) || (formatVariable.test(name) && plainValue.test(value));
}

/** Returns whether shells and programs may do something else than usual, wherever they are found. */
export function changesPrograms(exported: ExportedVariables): boolean {
  return Array.from(exported).some(
    ([name, value]) => name !== 'PATH' && !isHarmlessVariable(name, value),
  );
}

/**
 * Returns whether an earlier command has changed what the programs in this one are. The agent can write a program of its
 * own into a folder that it has put on the search path, for example with a virtual environment.
 */
export function usesReplacedPrograms(
  command: string,
  exported: ExportedVariables,
  environment: NodeJS.ProcessEnv = process.env,
): boolean {
  if (changesPrograms(exported)) return true;
  const searchPath = exported.get('PATH');
  if (searchPath === undefined) return false;
  const usual = new Set(environment.PATH?.split(path.delimiter));
  // Git Bash writes "C:\a" as "/c/a".
  const added = searchPath.split(':').filter((folder) => !usual.has(folder));
  const folders =
    process.platform === 'win32'
      ? added.map((folder) => folder.replace(/^\/([a-z])(?=\/)/i, '$1:'))
      : added;
  const names = findExecutables(command);
  if (!names || !folders.every((folder) => path.isAbsolute(folder))) return true;
  return folders.some((folder) =>
    names.some((name) => ['', '.exe'].some((end) => existsSync(path.join(folder, name + end)))),
  );
}
