import path from 'node:path';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { CommandPlace } from '../named-scripts.ts';
import { readLiteralWords, readShellScript } from '../shell-commands/read-script.ts';
import type { Redirection, SimpleCommand } from '../shell-commands/shell-command.ts';
import { isDevice, writesFile } from '../shell-commands/writes-file.ts';

/** These programs read files and print, or create what is not there yet. They run no other program. */
const harmlessPrograms = new Set(
  (
    ': basename cal cat cd cmp column comm cut date df diff dirname du echo egrep false fgrep find fmt fold grep ' +
    'head id jq ls md5sum mkdir nl nproc od paste pdfinfo ps pwd readlink realpath seq sha256sum sleep sort stat ' +
    'tac tail touch tr true uname uniq wc which whoami'
  ).split(' '),
);
/** With these arguments, some of them write to a file after all, or run another program. */
const harmfulArguments: Partial<Record<string, RegExp>> = {
  find: /^-(?:delete|exec|execdir|ok|okdir|fls|fprint0?|fprintf)$/,
  sort: /^-[^-]*o|^--(?:o|c)/,
  // Its second operand is the file that it writes.
  uniq: /^[^-]/,
};

/**
 * Returns whether a sandboxed command certainly deletes, replaces and sends nothing, so that it needs no review. What
 * other programs and scripts do cannot be read from the command.
 */
export async function isHarmlessCommand(command: string, place: CommandPlace): Promise<boolean> {
  const script = readShellScript(command);
  if (!script || script.hasHiddenEffects || script.commands.length === 0) return false;
  if (!script.commands.every(isHarmlessCall)) return false;
  const redirections = script.commands.flatMap((call) => call.redirections);
  const written = redirections.filter(writesFile);
  const hasMoved = script.commands.some(({ words }) => words[0]?.value === 'cd');
  if (!redirections.every(isFile) || (hasMoved && written.length > 0)) return false;
  const areNew = await Promise.all(written.map(({ target }) => isNewFile(target.value, place)));
  return areNew.every(Boolean);
}

function isHarmlessCall({ words, assignments }: SimpleCommand): boolean {
  const [{ value: program, dynamic } = { value: '', dynamic: 'expansion' }, ...args] = words;
  if (dynamic || assignments.length > 0 || !harmlessPrograms.has(program)) return false;
  const harmful = harmfulArguments[program];
  if (!harmful) return true;
  // A variable could hold one of these arguments.
  return readLiteralWords(args)?.every((arg) => !harmful.test(arg)) === true;
}

function isFile({ operator, target }: Redirection): boolean {
  return operator.startsWith('<<') || (!target.dynamic && !isDevice(target.value));
}

async function isNewFile(target: string, { directory, taskFolder }: CommandPlace) {
  const file = await new FileAccess(directory).resolve(path.resolve(directory, target));
  const isHidden = path
    .relative(taskFolder, file)
    .split(path.sep)
    .some((name) => name.startsWith('.'));
  return isPathInside(taskFolder, file) && !isHidden && !(await pathExists(file));
}
