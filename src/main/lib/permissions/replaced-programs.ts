import { existsSync } from 'node:fs';
import path from 'node:path';
import { findExecutables } from './policy/executables.ts';

/** The variables that an agent's earlier commands have exported. Its next ones start with them. */
export type ExportedVariables = ReadonlyMap<string, string>;

/** With these, the same command loads other files, or goes to another folder. */
const redirectingVariable = /^(?:BASH_ENV|CDPATH|RIPGREP_CONFIG_PATH|(?:LD|DYLD)_\w+)$/;

/** Returns whether shells and programs may load other files, whatever the command. */
export function loadsOtherFiles(exported: ExportedVariables): boolean {
  return Array.from(exported.keys()).some((name) => redirectingVariable.test(name));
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
  if (loadsOtherFiles(exported)) return true;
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
