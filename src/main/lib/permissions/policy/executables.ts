import { isKnownWord, ShellReader, UnreadableCommand } from './shell-reader.ts';

/** These programs start another program that is named in their arguments. */
export const launchers = new Set(
  (
    'builtin busybox chroot command doas env exec find flock ionice nice nohup parallel pkexec runas ' +
    'setsid ssh stdbuf strace su sudo time timeout unshare watch xargs'
  ).split(' '),
);
export const shells = new Set([
  'ash',
  'bash',
  'csh',
  'dash',
  'fish',
  'ksh',
  'sh',
  'su',
  'tcsh',
  'zsh',
]);
/** These programs accept a whole command line as a single argument. */
const textTakers = new Set(['env', 'flock', 'parallel', 'ssh', 'watch']);
const elevators = new Set(['doas', 'gsudo', 'kdesu', 'pkexec', 'runas', 'su', 'sudo']);

export const shellCommandFlag = /^-[a-z]*c/i;
const maxDepth = 4;

/**
 * Returns the programs that a command starts, including nested ones. Returns undefined if the command cannot be
 * analysed, in which case it may start anything.
 */
export function findExecutables(command: string): string[] | undefined {
  try {
    return listExecutables(command, 0);
  } catch (error) {
    if (error instanceof UnreadableCommand) return undefined;
    throw error;
  }
}

export function isElevated(executables: readonly string[]): boolean {
  return executables.some((name) => elevators.has(name));
}

function listExecutables(command: string, depth: number): string[] {
  if (depth > maxDepth) throw new UnreadableCommand();
  return new ShellReader(command).read().flatMap((words) => {
    const programs = launchers.has(programName(words[0]!)) ? words : words.slice(0, 1);
    if (!programs.every(isKnownWord)) throw new UnreadableCommand();
    const names = programs.map(programName);
    const texts = textsToRun(names, words);
    return [...names, ...texts.flatMap((text) => listExecutables(text, depth + 1))];
  });
}

/** Returns the arguments that a call passes to a shell as command lines. */
function textsToRun(names: readonly string[], words: readonly string[]): string[] {
  const texts = names.includes('eval') || names.includes('trap') ? [words.slice(1).join(' ')] : [];
  if (names.some((name) => textTakers.has(name))) {
    texts.push(...words.filter((word) => word.includes(' ')));
  }
  if (names.some((name) => shells.has(name))) {
    const option = words.findIndex((word) => shellCommandFlag.test(word));
    // Options may follow "-c", so every later word that is not an option is treated as a command line.
    if (option >= 0) texts.push(...words.slice(option + 1).filter((word) => !word.startsWith('-')));
    // A shell without a script reads its commands from standard input, which cannot be analysed.
    const hasScript = words.slice(1).some((word) => !word.startsWith('-'));
    if (!hasScript) throw new UnreadableCommand();
  }
  if (!texts.every(isKnownWord)) throw new UnreadableCommand();
  return texts;
}

export function programName(word: string): string {
  const name = word.slice(Math.max(word.lastIndexOf('/'), word.lastIndexOf('\\')) + 1);
  return name.toLowerCase().replace(/\.(?:exe|cmd|bat|com)$/, '');
}
