import { posix } from 'node:path';
import type sh from 'mvdan-sh';
import { deletesFiles } from '../../safe-delete/delete-commands.ts';
import { findCalls, parseShell, readWord, type ShellKind } from '../../shell/shell-syntax.ts';

/** With any of these, the same text may do something else the next time. */
const NON_LITERAL_CONTROL =
  /[$`\0\r]|[<>]\(|\(\s*\)|(?:^|[\s;&|(])(?:function|coproc|for|while|until|select)\s/;
/** These change the shell itself, and so what later words mean. */
const STATEFUL_PROGRAMS =
  /^(?:\.|alias|builtin|cd|declare|enable|eval|exec|export|hash|let|local|mapfile|popd|pushd|read|readarray|readonly|set|shopt|source|trap|typeset|ulimit|umask|unalias|unset)$/;
/** An agent can replace a script in its own folders after the approval, but not a system program. */
const directExecutable = /^(?:(?:\/usr(?:\/local)?)?\/s?bin\/)?[\w+][\w.+-]*$/;
const findActions = /^-(?:delete|exec|execdir|ok|okdir|fls|fprint0?|fprintf)$/;
/** These options make ripgrep start another program. */
const ripgrepPrograms = /^(?:--pre|--hostname-bin|--search-zip|-[a-zA-Z]*z)/;
const countConversion = /%[-+ #0']*(?:\d+|\*)?(?:\.(?:\d*|\*))?n/;

interface LiteralCall {
  argv: string[];
  /** Is true if the call only produces data from its literal arguments. */
  literalDataOnly: boolean;
}

/** Returns whether the command's text alone fixes what it does, so that one approval may cover its repetitions. */
export function canReuseVzxHostShellCommandExactly(command: string, shellKind: ShellKind): boolean {
  const text = shellKind === 'git-bash' ? command.replaceAll('\r\n', '\n') : command;
  // The deletion check also looks into nested invocations, such as "xargs rm" and "sh -c".
  if (NON_LITERAL_CONTROL.test(text) || deletesFiles(text)) return false;
  const script = parseShell(text);
  if (!script) return false;
  return findCalls(script).every((call) => {
    const [program] = withoutWrapper(call.Args.map((word) => readWord(word, shellKind)));
    if (program === undefined || !directExecutable.test(program)) return false;
    const name = posix.basename(program);
    if (name === 'eval' || name === 'source') return false;
    return name !== 'find' || readCall(call, shellKind)?.literalDataOnly === true;
  });
}

/** Returns the words of a call that is entirely literal and changes neither the shell nor, by deleting, files. */
export function readCall(call: sh.CallExpr, shellKind: ShellKind): LiteralCall | undefined {
  const words = call.Args.flatMap((word) => readWord(word, shellKind) ?? []);
  if (call.Assigns.length > 0 || words.length < call.Args.length) return undefined;
  const argv = withoutWrapper(words);
  const [program, ...args] = argv;
  if (program === undefined || !directExecutable.test(program)) return undefined;
  const name = posix.basename(program);
  const [first = ''] = args[0] === '--' ? args.slice(1) : args;
  const isRefused =
    STATEFUL_PROGRAMS.test(name) ||
    (name === 'find' && args.some((arg) => findActions.test(arg))) ||
    (name === 'printf' && (first.startsWith('-v') || countConversion.test(first)));
  if (isRefused) return undefined;
  const literalDataOnly =
    name === 'find' ||
    name === 'echo' ||
    (name === 'rg' && !args.some((arg) => ripgrepPrograms.test(arg)));
  if (!literalDataOnly && deletesFiles([name, ...args].join(' '))) return undefined;
  return { argv, literalDataOnly };
}

function withoutWrapper<Word>(words: Word[]): Word[] {
  if (words[0] !== 'command' || words.length < 2) return words;
  return words.slice(words[1] === '--' ? 2 : 1);
}
