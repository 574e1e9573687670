import { programName } from '#main/lib/permissions/shell-commands/started-commands.ts';
import { isAssignment, type ShellDialect, type ShellWord } from './shell-words.ts';

type NestedCommand =
  | { kind: 'resolved'; command: string; dialect: ShellDialect }
  | { kind: 'not_shell' };

const posixShells = new Set(['sh', 'bash', 'zsh', 'dash', 'ksh', 'ash']);
const base64 = /^(?:[A-Za-z0-9+/]{4})*(?:[A-Za-z0-9+/]{2}==|[A-Za-z0-9+/]{3}=)?$/;

/** Maps each command wrapper to its options that take a value. */
const wrappers = new Map([
  ['sudo', ['-u', '-g', '-h', '-p', '-C', '-D', '-R', '-T', '--user', '--group']],
  ['doas', ['-u', '-C']],
  ['env', ['-u', '-C', '--unset', '--chdir']],
  ['nice', ['-n', '--adjustment']],
  ['exec', ['-a']],
  ['time', ['-f', '-o']],
  ['command', []],
  ['builtin', []],
  ['nohup', []],
]);

/** Returns the command that a shell is asked to run. `shell` is a normalised executable name. */
export function extractNestedShellCommand(
  shell: string,
  words: readonly ShellWord[],
): NestedCommand {
  const after = (option: RegExp): ShellWord[] | undefined => {
    const index = words.findIndex(({ value }) => option.test(value));
    return index < 0 ? undefined : words.slice(index + 1);
  };
  if (shell === 'cmd') return buildNestedCommand(after(/^\/[ck]$/i), 'cmd');
  if (posixShells.has(shell)) return buildNestedCommand(after(/^-(?=[A-Za-z]*$).*c/), 'posix');
  if (shell !== 'powershell' && shell !== 'pwsh') return { kind: 'not_shell' };
  const encoded = after(/^-(?:encodedcommand|enc|e)$/i);
  if (!encoded) return buildNestedCommand(after(/^-(?:command|c)$/i), 'powershell');
  const text = encoded[0]?.value;
  if (!text || !base64.test(text)) return { kind: 'not_shell' };
  return {
    kind: 'resolved',
    command: Buffer.from(text, 'base64').toString('utf16le'),
    dialect: 'powershell',
  };
}

/** One word is a quoted command line. Several words keep their own quotes. */
function buildNestedCommand(words: ShellWord[] | undefined, dialect: ShellDialect): NestedCommand {
  if (!words) return { kind: 'not_shell' };
  const command = words.length === 1 ? words[0]!.value : words.map(({ raw }) => raw).join(' ');
  return { kind: 'resolved', command, dialect };
}

/** Returns the index of the program behind assignments and wrappers such as sudo, or -1. */
export function findExecutableIndex(words: readonly ShellWord[]): number {
  let valueOptions: string[] | undefined;
  for (let index = 0; index < words.length; index++) {
    const { value } = words[index]!;
    if (isAssignment(value)) continue;
    if (valueOptions && value.startsWith('-')) {
      if (value === '--') valueOptions = undefined;
      else if (valueOptions.includes(value)) index++;
      continue;
    }
    valueOptions = wrappers.get(programName(value));
    if (!valueOptions) return index;
  }
  return -1;
}
