import { readLiteralWords, readShellScript } from './shell-commands/read-script.ts';
import type { Redirection, ShellKind, SimpleCommand } from './shell-commands/shell-command.ts';
import { isDevice, writesFile } from './shell-commands/writes-file.ts';

/** These programs print only what their arguments say. */
const printers = new Set(['echo', 'printf']);
/** With "-v" and "%n", "printf" assigns a variable, which can be PATH. */
const assigningPrint = /^-v|%[-+ #'\d.*hjlqtzL]*n/;
/** These programs run no other program and no file, whatever the task's folder holds. */
const readers = new Set(
  (
    ': basename cat cmp cut date df diff dirname du false grep head hostname id ls md5sum mkdir notify-send ' +
    'nproc pgrep ps pwd readlink realpath sha256sum sleep stat tail touch tr true type uname uptime wc ' +
    'which whoami'
  ).split(' '),
);
/** An agent can put a program of its own into its folders, but not into those of the system. */
const systemProgram = /^(?:(?:\/usr)?\/s?bin\/)?(?<name>[\w[:-]+)$/;
const findActions = /^-(?:delete|exec|execdir|ok|okdir|fls|fprint0?|fprintf)$/;
/** These options make ripgrep start another program. */
const ripgrepPrograms = /^(?:--pre|--hostname-bin|--search-zip|-[a-zA-Z]*z)/;

/**
 * Returns whether a command does the same whenever it runs again, so that one approval may cover its repetitions. A
 * command that runs a file of the task does what the agent has written there by then.
 */
export function isRepeatable(command: string, shellKind?: ShellKind): boolean {
  const script = readShellScript(command, shellKind);
  if (!script || script.hasHiddenEffects || script.commands.length === 0) return false;
  return script.commands.every(isFixedCall);
}

function isFixedCall({ words: written, assignments, redirections }: SimpleCommand): boolean {
  const [first = '', ...rest] = readLiteralWords(written) ?? [];
  const [program = '', ...args] =
    first === 'command' ? rest.slice(rest[0] === '--' ? 1 : 0) : [first, ...rest];
  const name = systemProgram.exec(program)?.groups?.name ?? '';
  const isUnclear = ({ target }: Redirection): boolean =>
    target.dynamic !== undefined || isDevice(target.value);
  if (assignments.length > 0 || redirections.some(isUnclear)) return false;
  if (printers.has(name)) return !args.some((arg) => assigningPrint.test(arg));
  // What the others print can change, and with it what a file would get.
  if (redirections.some(writesFile)) return false;
  if (name === 'find') return !args.some((arg) => findActions.test(arg));
  // The shell evaluates the index of a variable, and with it any substitution there.
  if (name === 'test' || name === '[') return !args.some((arg) => /^-[vR]$/.test(arg));
  if (name === 'rg') return !args.some((arg) => ripgrepPrograms.test(arg));
  return readers.has(name);
}
